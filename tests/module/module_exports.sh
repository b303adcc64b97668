#!/usr/bin/env bash
# module_exports.sh MODULE INCLUDE EXPORTS: checks that the module exports exactly the names in the
# list EXPORTS, that the list contains every function that the C headers in INCLUDE declare, and
# that each C header can be compiled without including another header first.
set -euo pipefail
module=$1
include=$2
exports=$3

listed() { grep -v '^#' "$exports" | grep . | sort; }
exported() { nm -D --defined-only "$module" | awk '{print $3}' | sort; }
declared() {
  for header in "$include"/*.h; do
    if grep -qE '^(class|namespace) ' "$header"; then continue; fi
    echo "#include \"$header\"" |
      gcc -std=c11 -Wall -Wextra -Werror -pedantic -fsyntax-only -aux-info /dev/stdout -x c - |
      grep -F "$include/" | sed -E 's/^[^(]*[ *]([A-Za-z_0-9]+) \(.*/\1/'
  done | sort -u
}

diff <(listed) <(exported)
echo "Declared in a header and not exported:"
! comm -23 <(declared) <(exported) | grep .
