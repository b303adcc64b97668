#!/bin/sh
# own_network.sh COMMAND...: runs it in a network with nobody else in it, where what is sent to
# everybody comes back. 77 where the system doesn't allow that.
user=
unshare --net true 2>/dev/null || user=--map-root-user
unshare $user --net true || exit 77
exec unshare $user --net sh -ec '
  ip link set lo up
  ip link add lan type bridge
  ip address add 10.9.8.7/24 broadcast + dev lan
  ip link set lan up
  exec "$@"' sh "$@"
