#!/bin/sh
# bad_line.sh COMMAND...: runs the command in a network that loses one packet in twenty. The caller
# must have its own network namespace. Exits with 77 if the system doesn't allow this.
set -e
# A packet filter: takes a random number modulo 20, and drops the packet (action 2) if the result is
# 0.
one_in_twenty='5,32 0 0 4294963256,148 0 0 20,21 0 1 0,6 0 0 2,6 0 0 0'
tc qdisc add dev lo clsact &&
  tc filter add dev lo ingress bpf direct-action bytecode "$one_in_twenty" || exit 77
exec "$@"
