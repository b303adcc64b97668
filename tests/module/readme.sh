#!/usr/bin/env bash
# readme.sh README BUILD: the README's first script for the viewer does what the README says. Handles
# differ from run to run.
set -euo pipefail
readme=$(realpath "$1")
build=$(realpath "$2")
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
mkdir build
ln -s "$build" build/release

# The first block of that language below the heading.
block() { awk -v language="$1" '
  /^## / { on = /Playing the page/ }
  /^```/ && inside { exit }
  on && /^```/ { fenced = !fenced; inside = fenced && $0 == "```" language; next }
  inside' "$readme"; }

without_handles() { sed -E 's/"(handle|conn)":"[0-9]+"/"\1":"N"/g'; }

block bash > script
[ -s script ]
bash script | without_handles | tee printed
cat build/viewer.log >&2
diff printed <(block "" | without_handles)
file live.png | grep -F "PNG image data, 1280 x 720"
