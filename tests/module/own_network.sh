#!/bin/sh
# own_network.sh COMMAND...: runs the command in its own network namespace. The only host in this
# network is the computer itself, and it receives its own broadcasts. Exits with 77 if the system
# doesn't allow this.
user=
unshare --net true 2>/dev/null || user=--map-root-user
unshare $user --net true || exit 77
exec unshare $user --net sh -ec '
  ip link set lo up
  ip link add lan type bridge
  ip address add 10.9.8.7/24 broadcast + dev lan
  ip link set lan up
  exec "$@"' sh "$@"
