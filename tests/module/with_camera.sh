#!/usr/bin/env bash
# with_camera.sh CAMERA PROGRAM: runs the program beside a simulated camera, whose port it gets.
set -euo pipefail
coproc camera { exec "$1"; }
pid=$camera_PID
trap 'kill "$pid"' EXIT
read -r line <&"${camera[0]}"
"$2" "${line//[^0-9]/}"
