#!/usr/bin/env bash
# Checks that the sources are formatted, and that each includes only what lies below it.
set -euo pipefail
cd "$(dirname "$0")/.."

# From the bottom up. What stands in one word may include each other's public headers.
layers="common,platform util,pcode,lang graph media base,ole,activex net,compiler filter,inet,mmnote,ext,thunk,resed,capture
        runtime launch tools,samples,bench,tests"

sources() { find . -path ./build -prune -o \( -name '*.cpp' -o -name '*.h' \) -printf '%P\n'; }

sources | xargs -P "$(nproc)" -n 40 clang-format-16 --dry-run -Werror

# An inner/ belongs to the folder around it, and to the tests.
sources | xargs grep -H '^#include "' | awk -F '[:"]' -v layers="$layers" '
    BEGIN { for (i = split(layers, words, /[ \n]+/); i > 0; i--) for (n = split(words[i], names, ","); n > 0; n--) level[names[n]] = i }
    {
        split($1, from, "/"); split($3, to, "/")
        owner = $3; isInner = sub(/inner\/.*/, "", owner)
        if (!(from[1] in level)) wrong = "lies in no layer, and includes"
        else if (to[1] in level && level[to[1]] > level[from[1]]) wrong = "includes upwards:"
        else if (isInner && index($1, owner) != 1 && from[1] != "tests") wrong = "includes what is not its own:"
        else next
        print $1, wrong, $3; failed = 1
    }
    END { exit failed }'
