/**
 * Runs as root. It gets the size and the checksum (SHA-512, in hex) as its arguments and the package on its standard
 * input, then the word to go on. It keeps the package where nobody else can write before it looks at it.
 */
export const installScript = `LC_ALL=C; export LC_ALL; umask 022
size=$1 sum=$2
case $size in '' | *[!0-9]*) exit 10 ;; esac
[ "\${#sum}" -eq 128 ] || exit 10
folder=$(mktemp -d /var/tmp/tamsel-update.XXXXXXXX) || exit 11
trap 'rm -rf "$folder"' EXIT
trap 'exit 1' HUP INT PIPE TERM
chmod 755 "$folder" || exit 11
package=$folder/tamsel.deb log=$folder/apt.log
head -c "$size" > "$package" || exit 11
found=$(sha512sum < "$package") || exit 11
[ "\${found%% *}" = "$sum" ] || exit 12
[ "$(dpkg-deb -f "$package" Package)" = tamsel ] || exit 13
echo 'tamsel-update ready'
IFS= read -r answer || exit 0
[ "$answer" = install ] || exit 0
trap '' HUP INT PIPE TERM
if DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=60 install -y --no-remove "$package" < /dev/null > "$log" 2>&1; then
  echo 'tamsel-update installed'
  exit 0
fi
tail -n 20 "$log" >&2
grep -q -e 'Could not get lock' -e 'Unable to acquire the dpkg' "$log" && exit 14
exit 15
`;

export const readyMark = 'tamsel-update ready';
export const installedMark = 'tamsel-update installed';
