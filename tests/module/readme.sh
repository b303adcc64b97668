#!/usr/bin/env bash
# readme.sh README BUILD: the README's scripts for the viewer do what the README says. Handles differ
# from run to run.
set -euo pipefail
readme=$(realpath "$1")
build=$(realpath "$2")
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
mkdir build
ln -s "$build" build/release

# The block of that language and number below the heading.
block() { awk -v language="$1" -v number="$2" '
  /^## / { on = /Playing the page/ }
  /^```/ && inside { exit }
  on && /^```/ { fenced = !fenced; inside = fenced && $0 == "```" language && !--number; next }
  inside' "$readme"; }

without_handles() { sed -E 's/"(handle|conn)":"[0-9]+"/"\1":"N"/g'; }

block bash 1 > script
[ -s script ]
bash script | without_handles | tee printed
cat build/viewer.log >&2
diff printed <(block "" 1 | without_handles)
file live.png | grep -F "PNG image data, 1280 x 720"

block bash 2 | bash
file picture.png | grep -F "PNG image data, 640 x 360"
file video.mp4 | grep -F "Apple QuickTime"
