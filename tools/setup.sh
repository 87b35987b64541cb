#!/usr/bin/env bash
# On Debian 12 and 13, installs the packages that building and testing need, if any is missing. On systems without dpkg
# it does nothing, and CMake reports what is missing.
set -euo pipefail
command -v dpkg-query >/dev/null || exit 0
packages=(g++ cmake ninja-build zlib1g-dev libssl-dev libgtest-dev libgmock-dev libbenchmark-dev clang-19 clang-format-19 binutils
    vkd3d-compiler spirv-tools libpng-dev)

missing=()
for package in "${packages[@]}"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
done
[ ${#missing[@]} -eq 0 ] && exit 0

as_root=()
if [ "$(id -u)" -ne 0 ]; then
    if ! command -v sudo >/dev/null; then
        echo "These packages are missing; please install them: ${missing[*]}" >&2
        exit 1
    fi
    as_root=(sudo)
fi
echo "Installing ${missing[*]}"
"${as_root[@]}" apt-get update -q >/dev/null
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends "${missing[@]}" >/dev/null
