#!/usr/bin/env bash
# Checks that the sources are formatted, that each includes only what lies below it, and that the files that comments
# and the documentation name are there.
set -euo pipefail
cd "$(dirname "$0")/.."

# From the bottom up. What stands in one word may include each other's public headers.
layers="common,platform util,pcode,lang graph media base,ole,activex net,compiler filter,inet,mmnote,ext,thunk,resed,capture
        runtime launch tools,samples,bench,tests"
# The same inside the two largest.
folders="base/tables base/value base/objfile base/model base/store base/display base/books base/graphics base/text
         base/authoring
         runtime/shared runtime/machine runtime/viewers runtime/books runtime/programs runtime/dialogs runtime/exchange
         runtime/resourcedialogs runtime/printing runtime/search runtime/language runtime/startup"

sources() { find . -path ./build -prune -o -regex ".*\.\($1\)" -printf '%P\n'; }

sources 'cpp\|h' | xargs -P "$(nproc)" -n 40 clang-format-16 --dry-run -Werror

# An inner/ belongs to the folder around it, and to the tests.
sources 'cpp\|h\|inc\|def\|y' | xargs grep -H '^#include "' | awk -F '[:"]' -v layers="$layers" -v folders="$folders" '
    function order(text,    words, names, i, n) {
        for (i = split(text, words, /[ \n]+/); i > 0; i--)
            for (n = split(words[i], names, ","); n > 0; n--)
                level[names[n]] = i
    }
    BEGIN { order(layers); order(folders) }
    {
        split($1, from, "/"); split($3, to, "/")
        owner = $3; isInner = sub(/inner\/.*/, "", owner)
        fromFolder = from[1] "/" from[2]; toFolder = to[1] "/" to[2]
        isInside = from[1] == to[1] && (toFolder in level)
        if (!(from[1] in level)) wrong = "lies in no layer, and includes"
        else if (to[1] == "..") wrong = "includes by another path than from the top:"
        else if (isInside && !(fromFolder in level)) wrong = "lies in no folder that has a place, and includes"
        else if (isInside ? level[toFolder] > level[fromFolder] : to[1] in level && level[to[1]] > level[from[1]])
            wrong = "includes upwards:"
        else if (isInner && index($1, owner) != 1 && from[1] != "tests") wrong = "includes what is not its own:"
        else next
        print $1, wrong, $3; failed = 1
    }
    END { exit failed }'

# What a library exports stands in the order of the names, each once. A blank line begins another list.
sources def | grep 'exports\.def$' | LC_ALL=C xargs awk -F '[(,)]' '
    FNR == 1 || /^$/ { last = "" }
    /^(EXPORT|DECORATED)/ {
        if ($3 <= last) { print FILENAME ":" FNR ":" $3 " stands behind" last; failed = 1 }
        last = $3
    }
    END { exit failed }'

# A file that a comment or the documentation names with its folder is there.
gone=$(sources 'cpp\|h\|def\|y\|md' | xargs grep -HnoE '(^|[^/[:alnum:]])[a-z]+/[a-z0-9/-]+\.(cpp|h|def|y|txt|sh)\b' |
    while IFS=: read -r file line path; do
        path=${path#[^a-z]}
        [[ ! -d ${path%%/*} || -e $path ]] || echo "$file:$line: $path isn't there"
    done)
[[ -z $gone ]] || { echo "$gone"; exit 1; }
