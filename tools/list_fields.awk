# Lists the fields that the structs of some headers declare, as calls for sim/gpu/field_list.cpp: the simulator and the
# tests print names that the driver itself does not contain.
#   awk -v output=FILE -f list_fields.awk HEADER...

function add(macro, name) {
    rows = rows "    " macro "(" record ", " name ");\n"
}

# Adds each name in the line that is followed by the expression `suffix`.
function addEach(macro, suffix,    rest, name) {
    for (rest = $0; match(rest, "[A-Za-z0-9]+" suffix); rest = substr(rest, RSTART + RLENGTH)) {
        name = substr(rest, RSTART, RLENGTH)
        sub(/[^A-Za-z0-9].*/, "", name)
        add(macro, name)
    }
}

FNR == 1 { print "#include \"" FILENAME "\"" > output }

{ sub(/ *\/\/.*/, "") }
/^(struct |namespace Register )/ { record = previous ~ /^template/ ? "" : $2 }
/^};/ { record = "" }
{ previous = $0 }
record == "" { next }

# inline constexpr u32 GroupsX = 0x2500, GroupsY = 0x2504;
record == "Register" && /^inline/ { addEach("REGISTER", " = 0x") }

# static constexpr Field Pitch{1, 0, 18}, Format{1, 18, 3};
/^    static constexpr ([A-Za-z]*Field|Face) [A-Za-z0-9]+[{]/ { inFields = 1 }
inFields {
    addEach("FIELD", "[{]")
    if (/;$/) inFields = 0
}

# static constexpr Field Strides[] = {...};  static constexpr std::array Sources = ...;
/^    static constexpr ([A-Za-z]*Field [A-Za-z0-9]+\[\]|std::array [A-Za-z0-9]+) =/ { addEach("FIELD", "(\\[\\])? =") }

# static constexpr u32 WhenEqual = 0x06000082;
record ~ /^Cmd/ && /^    static constexpr u32 [A-Za-z]+ = 0x[0-9A-F]+;$/ { add("HEADER", $4) }

# DataFlush = 1u << 5,
record == "CmdPipeFlush" && / = [0-9]u << / { add("FLAG", $1) }

# u32 vertexCount = 0;  u16 registers[4]{};
record ~ /^(Cmd|VertexBufferState)/ && /^    [A-Za-z0-9]+ [a-z][A-Za-z0-9]*(\[[0-9]+\])?([{][}]| = .*)?;$/ {
    sub(/[^A-Za-z0-9].*/, "", $2)
    if ($2 !~ /^(header|fields|flags|reserved)$/) add("MEMBER", $2)
}

END { printf "\nvoid sim::FieldList::AddDeclared() {\n%s}\n", rows > output }
