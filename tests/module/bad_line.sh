#!/bin/sh
# bad_line.sh COMMAND...: runs it while this network, which is the caller's own, loses one packet in
# twenty. 77 where the system doesn't allow that.
set -e
# Takes a random number modulo 20, and drops the packet (2) for 0.
one_in_twenty='5,32 0 0 4294963256,148 0 0 20,21 0 1 0,6 0 0 2,6 0 0 0'
tc qdisc add dev lo clsact &&
  tc filter add dev lo ingress bpf direct-action bytecode "$one_in_twenty" || exit 77
exec "$@"
