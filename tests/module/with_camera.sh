#!/usr/bin/env bash
# with_camera.sh CAMERA [--OPTION] PROGRAM: starts the simulated camera CAMERA, then runs the
# program with the camera's port as its argument.
set -euo pipefail
program=${*: -1}
coproc camera { exec "${@:1:$#-1}"; }
pid=$camera_PID
trap 'kill "$pid"' EXIT
read -r line <&"${camera[0]}"
"$program" "${line//[^0-9]/}"
