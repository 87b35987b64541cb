# Lists the fields that the structs of some headers declare, as a table for sim/gpu/field_names.cpp: the simulator and
# the tests print names that the driver itself does not carry.
#   awk -v output=FILE -f list_fields.awk HEADER...

function add(macro, name) {
    rows = rows "    " macro "(" record ", " name "),\n"
}

FNR == 1 { print "#include \"" FILENAME "\"" > output }

{ sub(/ *\/\/.*/, "") }
/^struct / { record = previous ~ /^template/ ? "" : $2 }
/^}/ { record = "" }
{ previous = $0 }
record == "" { next }

# static constexpr Field Pitch{1, 0, 18}, Format{1, 18, 3};
/^    static constexpr [A-Za-z]*Field [A-Za-z0-9]+[{]/ { inFields = 1 }
inFields {
    for (rest = $0; match(rest, /[A-Za-z0-9]+[{]/); rest = substr(rest, RSTART + RLENGTH))
        add("FIELD", substr(rest, RSTART, RLENGTH - 1))
    if (/;$/) inFields = 0
}

# u32 vertexCount = 0;
record ~ /^Cmd/ && /^    [A-Za-z0-9]+ [a-z][A-Za-z0-9]*( = .*)?;$/ && $2 !~ /^header/ {
    sub(/;/, "", $2)
    add("MEMBER", $2)
}

END { printf "\nconstexpr sim::NamedField NamedFields[] = {\n%s};\n", rows > output }
