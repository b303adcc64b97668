#!/bin/sh
# behind_routers.sh ROUTER ROUTER COMMAND...: runs it as root on a small internet of its own, which
# goes with it. Two homes hang on it, each behind a router that translates addresses:
#
#   home1 192.168.1.10 - 192.168.1.1 router1 203.0.113.11 -+
#                                                          +- 203.0.113.1, .2 and .3: COMMAND
#   home2 192.168.1.10 - 192.168.1.1 router2 203.0.113.12 -+
#
# "ip netns exec home1 PROGRAM" runs something in a home. ROUTER is one of
#   keeps     a sender keeps its port, whomever it writes to
#   counts    it gets the next port for each address it writes to
#   changes   it gets any port for each address it writes to
#   blocks    no datagrams, only TCP
# What comes from an address that nobody inside has written to is dropped. 77 where the system doesn't
# allow all that.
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
  how=masquerade
  passes=accept
  case $1 in
    keeps) ;;
    counts) how="meta l4proto udp masquerade to :numgen inc mod 500 offset 100 map {
                 $(seq 100 599 | sed 's/.*/& : 20&,/') }" ;;
    changes) how="masquerade fully-random" ;;
    blocks) passes="meta l4proto tcp accept" ;;
    *) echo "no such router: $1" >&2; exit 2 ;;
  esac
  shift
  ip netns exec router$i nft -f - <<END
    table ip home {
      chain out {
        type nat hook postrouting priority srcnat;
        oifname wan $how
        oifname wan masquerade
      }
      # Else the router would answer a punch that comes early and keep its port for that.
      chain in { type filter hook input priority filter; iifname wan drop; }
      chain through {
        type filter hook forward priority filter; policy drop;
        ct state established,related accept
        iifname lan $passes
      }
    }
END
done
exec "$@"
