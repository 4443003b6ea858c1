#!/usr/bin/env bash
# checkcallers.sh BUILD-FOLDER: names the functions that nothing calls, and their files.
#
# In a build that doesn't inline functions of other files ("check") each use of a function leaves its name among the
# relocations of an object file: a call, a row of a table, an export. Tests count as callers.
set -euo pipefail
cd "$1"

found=$(mktemp -d)
trap 'rm -r "$found"' EXIT
export found LC_ALL=C

ninja -t targets all | sed -n 's/\.o: .*/.o/p' | xargs -P "$(nproc)" -n 50 bash -c '
    # The variants of a constructor are one function.
    sortNames() { sed -E "s/C[1-3](E|I)/C1\1/" | sort -u; }
    nm -A --defined-only "$@" | awk "\$2 == \"T\" { sub(/:.*/, \"\", \$1); print \$3, \$1 }" | sortNames > "$found/$$.defined"
    readelf -rW "$@" | awk "\$3 ~ /^R_X86_64/ { print \$5 }" | sortNames > "$found/$$.used"' objects

# Destructors belong to their class. The linker, the sanitizers, tests and benchmarks call the others.
join -v 1 <(sort -u "$found"/*.defined) <(sort -u "$found"/*.used) |
    grep -vE 'D[0-2]Ev |^(main|__[al]san_.*) | (tests|tools)/' |
    sed -E 's, \S*\.dir/(\S*)\.o$,  \1,' | c++filt > "$found/uncalled" || exit 0
echo "Nothing calls:"
cat "$found/uncalled"
exit 1
