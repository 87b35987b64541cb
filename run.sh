#!/usr/bin/env bash
# Builds the driver and runs it in the simulator.
set -euo pipefail
cd "$(dirname "$0")"
tools/setup.sh
tools/build.sh plain run_frame
exec build/plain/sim/run_frame "$@"
