#!/usr/bin/env bash
# Refuses includes in the wrong direction: a folder of src/ may include only itself and the folders above it in the list
# of docs/architecture.md.
set -euo pipefail
cd "$(dirname "$0")/.."
folders=$(sed -n '/^src\/$/,/^sim\//s|^  \([a-z]*\)/ .*|\1|p' docs/architecture.md | xargs)
grep -rn '^#include "' src | awk -F'[/"]' -v folders="$folders" '
    BEGIN { for (i = split(folders, names, " "); i > 0; --i) layer[names[i]] = i }
    {
        split($0, quoted, "\""); split(quoted[2], path, "/")
        if (!($2 in layer) || !(path[1] in layer)) { print $0 ": docs/architecture.md does not list this folder"; failed = 1 }
        else if (layer[path[1]] > layer[$2]) { print $0 ": includes a higher layer"; failed = 1 }
    }
    END { exit failed }' >&2
