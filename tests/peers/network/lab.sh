#!/usr/bin/env bash
# Hosts of their own on one machine, in network namespaces whose names begin with $1.
#   home, laptop --(switch)-- router1 ==NAT== 45.9.0.0/24 ==NAT== router2 --(switch)-- away      server = 45.9.0.10
# usage: lab.sh PREFIX up | down | symmetric | travel | gather      (root; iproute2 and nftables)
set -euo pipefail
prefix=$1
on() { local host=$1; shift; ip netns exec "$prefix$host" "$@"; }

down() {
  for host in $(ip netns list | awk '{print $1}' | grep "^$prefix" || true); do
    for pid in $(ip netns pids "$host"); do kill -9 "$pid" 2>/dev/null || true; done
    ip netns del "$host"
  done
}

switch() {
  on "$1" ip link add switch type bridge forward_delay 0
  on "$1" ip link set switch up
}

# HOST DEVICE ADDRESS SWITCH [GATEWAY]: a cable to the switch of another host, where its end is named for HOST.
plug() {
  ip link add "$2" netns "$prefix$1" type veth peer name "to-$1" netns "$prefix$4"
  on "$4" ip link set "to-$1" master switch up
  on "$1" ip addr add "$3/24" brd + dev "$2"
  on "$1" ip link set "$2" up
  [ -z "${5:-}" ] || on "$1" ip route add default via "$5"
}

router() {
  on "$1" sysctl -qw net.ipv4.ip_forward=1
  # The private addresses of another home are silent, as on the internet.
  on "$1" ip route add blackhole 192.168.0.0/16
  # Without the chain "in" the kernel keeps the first packet from outside as a connection of its own, and no two
  # routers ever open for each other.
  on "$1" nft -f - <<'NFT'
table ip home {
  chain post { type nat hook postrouting priority 100; oifname "wan" masquerade; }
  chain in { type filter hook input priority 0; iifname "wan" ct state new meta l4proto { tcp, udp } drop; }
  chain pass { type filter hook forward priority 0; iifname "wan" ct state new ct status dnat accept; iifname "wan" ct state new drop; }
}
NFT
}

case "$2" in
down) down ;;
up)
  down
  for host in internet server router1 router2 home laptop away; do
    ip netns add "$prefix$host"
    on "$host" ip link set lo up
  done
  switch internet; switch router1; switch router2
  on router1 ip addr add 192.168.1.1/24 brd + dev switch
  on router2 ip addr add 192.168.2.1/24 brd + dev switch
  plug server eth0 45.9.0.10 internet
  plug router1 wan 45.9.0.2 internet
  plug router2 wan 45.9.0.3 internet
  plug home eth0 192.168.1.10 router1 192.168.1.1
  plug laptop eth0 192.168.1.11 router1 192.168.1.1
  plug away eth0 192.168.2.10 router2 192.168.2.1
  router router1; router router2 ;;
# The laptop leaves for the other home.
travel)
  on laptop ip link del eth0
  plug laptop eth0 192.168.2.11 router2 192.168.2.1 ;;
# The PC of the other home comes to the first.
gather)
  on away ip link del eth0
  plug away eth0 192.168.1.12 router1 192.168.1.1 ;;
# Each connection leaves by another port: no way straight through the routers is left.
symmetric)
  for host in router1 router2; do
    on "$host" nft 'flush chain ip home post; add rule ip home post oifname "wan" masquerade fully-random'
  done ;;
esac
