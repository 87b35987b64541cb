#!/usr/bin/env bash
# Refuses includes in the wrong direction: a folder of src/ may include only itself and the folders above it in the list
# of docs/architecture.md.
set -euo pipefail
cd "$(dirname "$0")/.."
rooms=$(sed -n '/^src\/$/,/^sim\//s|^  \([a-z]*\)/ .*|\1|p' docs/architecture.md | xargs)
grep -rn '^#include "' src | awk -F'[/"]' -v rooms="$rooms" '
    BEGIN { for (i = split(rooms, names, " "); i > 0; --i) storey[names[i]] = i }
    {
        split($0, quoted, "\""); split(quoted[2], path, "/")
        if (!($2 in storey) || !(path[1] in storey)) { print $0 ": a folder that the architecture lacks"; failed = 1 }
        else if (storey[path[1]] > storey[$2]) { print $0 ": runs upwards"; failed = 1 }
    }
    END { exit failed }' >&2
