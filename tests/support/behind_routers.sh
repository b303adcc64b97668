#!/bin/sh
# behind_routers.sh ROUTER ROUTER COMMAND...
#
# Runs COMMAND as root in a small simulated internet, which disappears when the command ends. Two
# home networks are connected to it, each behind a router that translates addresses (NAT):
#
#   home1 192.168.1.10 - 192.168.1.1 router1 203.0.113.11 -+
#                                                          +- 203.0.113.1, .2 and .3: COMMAND
#   home2 192.168.1.10 - 192.168.1.1 router2 203.0.113.12 -+
#
# COMMAND can run a program in a home network with "ip netns exec home1 PROGRAM". The first ROUTER
# is the type of router1, the second that of router2. The types differ in the port from which a
# program's datagrams reach the internet:
#   keeps     always the port that the program has opened
#   counts    the next free port for each address to which the program sends
#   changes   a random port for each address to which the program sends
#   blocks    none: the router drops all datagrams and only forwards TCP
# Every router drops packets from an address to which nobody in its home network has sent anything.
# The exit code is 77 if the system doesn't allow a script to create such networks.
if [ "$BEHIND_ROUTERS" != made ]; then
  unshare --net --mount nft list ruleset || exit 77
  BEHIND_ROUTERS=made exec unshare --net --mount --propagation private "$0" "$@"
fi
set -e
mount -t tmpfs none /run
ip link set lo up
ip link add internet type bridge
for i in 1 2 3; do ip address add 203.0.113.$i/24 dev internet; done
ip link set internet up

for i in 1 2; do
  ip netns add router$i
  ip netns add home$i
  ip link add router$i type veth peer name wan netns router$i
  ip link set router$i master internet up
  ip -n router$i link add lan type veth peer name eth0 netns home$i
  ip -n router$i address add 203.0.113.1$i/24 dev wan
  ip -n router$i address add 192.168.1.1/24 dev lan
  ip -n home$i address add 192.168.1.10/24 dev eth0
  for link in "router$i lo" "router$i wan" "router$i lan" "home$i lo" "home$i eth0"; do
    ip -n ${link% *} link set ${link#* } up
  done
  ip -n home$i route add default via 192.168.1.1
  ip netns exec router$i sh -c 'echo 1 >/proc/sys/net/ipv4/ip_forward'
  nat_rule=masquerade
  lan_rule=accept
  case $1 in
    keeps) ;;
    counts) nat_rule="meta l4proto udp masquerade to :numgen inc mod 500 offset 100 map {
                 $(seq 100 599 | sed 's/.*/& : 20&,/') }" ;;
    changes) nat_rule="masquerade fully-random" ;;
    blocks) lan_rule="meta l4proto tcp accept" ;;
    *) echo "no such router: $1" >&2; exit 2 ;;
  esac
  shift
  ip netns exec router$i nft -f - <<END
    table ip home {
      chain out {
        type nat hook postrouting priority srcnat;
        oifname wan $nat_rule
        oifname wan masquerade
      }
      # Drop packets to the router itself. Otherwise, if a hole punch arrives before the home
      # network has sent its own, the router would answer it and reserve the port for that sender.
      chain in { type filter hook input priority filter; iifname wan drop; }
      chain through {
        type filter hook forward priority filter; policy drop;
        ct state established,related accept
        iifname lan $lan_rule
      }
    }
END
done
exec "$@"
