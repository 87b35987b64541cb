#!/usr/bin/env bash
# build.sh KIND [TARGET...]: builds into build/KIND. KIND is 'plain', 'checked' (address and undefined-behaviour
# sanitizers) or 'threads' (thread sanitizer). Only what changed is built again.
set -euo pipefail
cd "$(dirname "$0")/.."
kind=$1; shift
case "$kind" in
    plain) sanitize= ;;
    checked) sanitize=address,undefined ;;
    threads) sanitize=thread ;;
    *) echo "unknown kind of build: $kind" >&2; exit 2 ;;
esac
[ -f "build/$kind/build.ninja" ] || cmake -S . -B "build/$kind" -G Ninja -DSANITIZE="$sanitize" >/dev/null
# What the build system says of itself is of no interest.
cmake --build "build/$kind" ${@:+--target "$@"} -- --quiet 2>&1 | { grep -v -e '^-- ' -e '^ninja: no work' || true; } >&2
