#!/usr/bin/env bash
# bench.sh [NAME]: builds and runs the benchmarks whose names contain NAME. Each prints one line:
# name, cost, cost of its floor in the same run, limit, ratio. Fails when a ratio stays above its limit.
set -euo pipefail
cd "$(dirname "$0")"
tools/setup.sh
tools/build.sh plain benchmarks >&2
exec build/plain/bench/benchmarks "$@"
