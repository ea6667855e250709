#!/bin/sh
# clean-pc.sh SHARED: a PC with this system's packages and a person, but nothing else of this machine: no Node.js, no
# network. SHARED is its folder /shared. There "tamsel.deb" is the app, which gets installed as if it were version
# 0.0.1, and the release feed lies in "feed". It needs namespaces of its own, and ends with them.
set -eu
shared=$1
disk=/mnt
mount -t tmpfs tmpfs "$disk"
mkdir "$disk/changes" "$disk/work" "$disk/pc"
mount -t overlay -o "lowerdir=/,upperdir=$disk/changes,workdir=$disk/work" overlay "$disk/pc"
cd "$disk/pc"
for folder in * usr/local; do
  case $folder in
    bin | boot | etc | lib* | sbin | usr | var) ;;
    *) [ ! -d "$folder" ] || [ -L "$folder" ] || mount -t tmpfs -o mode=755 tmpfs "$folder" ;;
  esac
done
rm -f usr/bin/node usr/bin/nodejs
mkdir -p shared old dev/shm
chmod 1777 tmp dev/shm
mount --bind "$shared" shared
mount -t proc proc proc
mount --rbind /sys sys
for device in null zero full random urandom tty; do
  touch "dev/$device"
  mount --bind "/dev/$device" "dev/$device"
done
pivot_root . old
umount -l old
ip link set lo up

dpkg --install /shared/tamsel.deb
version=$(dpkg-query -W -f '${Version}' tamsel)
sed -i "/^Package: tamsel\$/,/^\$/s/^Version: .*/Version: 0.0.1/" /var/lib/dpkg/status
cd /opt/tamsel/dist
find desktop runtime -name '*.*js' -exec sed -i "s/'$version'/'0.0.1'/; s/\"$version\"/\"0.0.1\"/" {} +
# A person who presses "Update" whenever it is there.
echo 'setInterval(() => ostrel.updates.apply().catch(() => {}), 1000);' >> desktop/page/desktop-api.js

useradd --create-home --shell /bin/sh ada
mkdir -p /run/dbus /run/user/ada /etc/polkit-1/rules.d /tmp/.X11-unix
chmod 1777 /tmp/.X11-unix
chown ada /run/user/ada
dbus-daemon --system --fork
# In place of the person's password.
echo 'polkit.addRule(function (action) { return action.id === "org.freedesktop.policykit.exec" ? "yes" : "no"; });' \
  > /etc/polkit-1/rules.d/00-ada.rules
/usr/lib/polkit-1/polkitd --no-debug &
/opt/tamsel/tamsel /shared/serve-feed.mjs &
Xvfb :1 -screen 0 1280x800x24 &
as_ada() {
  runuser -u ada -- env -i HOME=/home/ada USER=ada PATH=/usr/bin:/bin LANG=C.UTF-8 DISPLAY=:1 \
    XDG_RUNTIME_DIR=/run/user/ada DBUS_SESSION_BUS_ADDRESS=unix:path=/run/user/ada/bus "$@"
}
cd /home/ada
as_ada dbus-daemon --session --fork --address=unix:path=/run/user/ada/bus
printf password | as_ada gnome-keyring-daemon --unlock --components=secrets
as_ada openbox &
as_ada tamsel &
wait
