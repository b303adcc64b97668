#!/usr/bin/env bash
# readme.sh README BUILD: runs the scripts in the README and compares their output with the output
# that the README shows. Handles are ignored, because they differ from run to run.
set -euo pipefail
readme=$(realpath "$1")
build=$(realpath "$2")
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
mkdir build
ln -s "$build" build/release

# block LANGUAGE NUMBER [HEADING]: prints the code block with this number and language below the
# heading.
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

# Skip the rest if the module was built with a sanitizer. The README's program is built without one,
# so it couldn't load such a module.
grep -q '^SANITIZE:.*=$' "$build/CMakeCache.txt" || exit 0
export HOME=$folder
block c 1 "Writing an application" > application.c
block bash 1 "Writing an application" | bash | tee printed
grep -x "2 channels" printed
echo '{"host":"quit"}' | video/bin/viewer --offscreen
