#!/usr/bin/env bash
# Runs every test: in an ordinary build, with the address and undefined-behaviour sanitizers, and, where threads
# meet, with the thread sanitizer. The last line counts them. test.sh NAME runs only programs whose name contains NAME.
set -uo pipefail
cd "$(dirname "$0")"
only=${1:-}
tools/setup.sh || exit 1

clang-format --dry-run -Werror $(find src sim tests bench -name '*.cpp' -o -name '*.h') || exit 1

passed=0 failed=0
run_all() {  # KIND FILTER
    local kind=$1 filter=$2 logs=build/$1/logs
    tools/build.sh "$kind" || { echo "The $kind build failed." >&2; exit 1; }
    rm -rf "$logs"; mkdir -p "$logs"
    find "build/$kind/tests" -maxdepth 1 -type f -perm -u+x -name "test_*$only*" -printf '%f\n' | sort |
        xargs -P "$(nproc)" -I{} sh -c \
            'timeout 900 "$1/tests/$2" --gtest_brief=1 --gtest_filter="$3" >"$1/logs/$2" 2>&1; echo "exit $?" >>"$1/logs/$2"' \
            sh "build/$kind" {} "$filter"
    local log ok bad
    for log in "$logs"/*; do
        [ -f "$log" ] || continue
        ok=$(sed -n 's/^\[  PASSED  \] \([0-9]*\) test.*/\1/p' "$log" | tail -n 1)
        bad=$(grep -c '^\[  FAILED  \]' "$log")
        if ! grep -q '^exit 0$' "$log"; then
            [ "$bad" -gt 0 ] || bad=1
            echo "--- $kind: $(basename "$log")"; tail -n 60 "$log"
        fi
        passed=$((passed + ${ok:-0})); failed=$((failed + bad))
    done
}
run_all plain '*'
run_all checked '*'
run_all threads '*Threads*'
echo "$passed passed, $failed failed"
[ "$failed" -eq 0 ] && [ "$passed" -gt 0 ]
