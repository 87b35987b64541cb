#!/usr/bin/env bash
# Runs all tests in the ordinary build and with the address and undefined-behavior sanitizers, and those with several
# threads also with the thread sanitizer. The last line has the totals.
# test.sh NAME [PRESET] builds and runs only the tests of the folder tests/NAME, in the ordinary build or that preset.
set -uo pipefail
cd "$(dirname "$0")"
name=${1:-}
tools/setup.sh || exit 1

if [ -z "$name" ]; then
    presets=(plain checked threads)
    find src sim tests bench -name '*.cpp' -o -name '*.h' | xargs -P "$(nproc)" -n 64 clang-format-19 --dry-run -Werror || exit 1
    tools/check_includes.sh || exit 1
elif [ -d "tests/$name" ]; then
    presets=("${2:-plain}")
else
    echo "There is no such folder of tests. Choose from:" $(cd tests && ls -d */ | tr -d /) >&2
    exit 2
fi

passed=0 failed=0
for preset in "${presets[@]}"; do
    echo "== $preset"
    if ! tools/build.sh "$preset" ${name:+"test_$name"}; then
        echo "The $preset build failed." >&2
        [ "$preset" = plain ] || echo "It compiles all sources of a folder as one unit, so names in unnamed namespaces" \
            "must be unique in their folder." >&2
        exit 1
    fi
    results=$PWD/build/$preset/results.xml
    rm -f "$results"
    ctest --preset "$preset" -j "$(nproc)" --progress --output-junit "$results" ${name:+-L "^$name\$"}
    status=$?
    all=$(grep -sc '<testcase ' "$results")
    ok=$(grep -sc '<testcase .* status="run"' "$results")
    bad=$((all - ok))
    [ "$status" -eq 0 ] || [ "$bad" -gt 0 ] || bad=1  # ctest could not even list the tests
    passed=$((passed + ok)) failed=$((failed + bad))
done
echo "$passed passed, $failed failed"
[ "$failed" -eq 0 ]
