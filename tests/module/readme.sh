#!/usr/bin/env bash
# readme.sh README BUILD: the README's scripts do what the README says. Handles differ from run to run.
set -euo pipefail
readme=$(realpath "$1")
build=$(realpath "$2")
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
mkdir build
ln -s "$build" build/release

# The block of that language and number below a heading.
block() { awk -v language="$1" -v number="$2" -v heading="${3:-Controlling the plug-in}" '
  /^## / { on = index($0, heading) }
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

# The program has no sanitizer in it, which a sanitized module would need.
grep -q '^SANITIZE:.*=$' "$build/CMakeCache.txt" || exit 0
export HOME=$folder
block c 1 "Writing an application" > application.c
block bash 1 "Writing an application" | bash | tee printed
grep -x "2 channels" printed
echo '{"host":"quit"}' | video/bin/viewer --offscreen
