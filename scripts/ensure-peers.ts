// The real programs under tests/peers have an install of their own. It is made anew when their lock file has changed.
import { execSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { installPackages } from './install-packages.ts';

const folder = fileURLToPath(new URL('../tests/peers', import.meta.url));
const wanted = readFileSync(`${folder}/package-lock.json`, 'utf8');
const stamp = `${folder}/node_modules/.installed-lock`;

if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== wanted) {
  execSync('npm ci', { cwd: folder, stdio: 'inherit' });
  writeFileSync(stamp, wanted);
}

/** What the tests start for themselves. Only a system's package manager has them. */
const servers = [
  { program: '/usr/sbin/dovecot', name: 'dovecot-imapd' },
  { program: '/usr/bin/radicale', name: 'radicale' },
  { program: '/usr/sbin/ip', name: 'iproute2' },
  { program: '/usr/sbin/nft', name: 'nftables' },
  { program: '/usr/bin/socat', name: 'socat' },
  { program: '/usr/bin/faketime', name: 'faketime' },
  { program: '/usr/bin/Xvfb', name: 'xvfb' },
  { program: '/usr/bin/Xephyr', name: 'xserver-xephyr' },
  { program: '/usr/bin/openbox', name: 'openbox' },
  { program: '/usr/libexec/at-spi-bus-launcher', name: 'at-spi2-core' },
  { program: '/usr/bin/soffice', name: 'libreoffice-calc' },
  // Without it, nobody can read its windows.
  { program: '/usr/lib/libreoffice/program/libvclplug_gtk3lo.so', name: 'libreoffice-gtk3' },
  { program: '/usr/bin/import', name: 'imagemagick' },
  { program: '/usr/bin/xdotool', name: 'xdotool' },
  { program: '/usr/bin/xclip', name: 'xclip' },
  { program: '/usr/bin/adb', name: 'adb' },
  { program: '/usr/bin/xrandr', name: 'x11-xserver-utils' },
  { program: '/usr/bin/dbus-daemon', name: 'dbus' },
  { program: '/usr/bin/dunst', name: 'dunst' },
  { program: '/usr/bin/gnome-keyring-daemon', name: 'gnome-keyring' },
  { program: '/usr/bin/gio', name: 'libglib2.0-bin' },
  { program: '/usr/bin/systemd-inhibit', name: 'systemd' },
  { program: '/usr/bin/zenity', name: 'zenity' },
  { program: '/usr/bin/claws-mail', name: 'claws-mail' },
  { program: '/usr/libexec/xdg-desktop-portal-gtk', name: 'xdg-desktop-portal-gtk' },
  { program: '/usr/lib/python3/dist-packages/dbusmock', name: 'python3-dbusmock' },
  { program: '/usr/bin/xfce4-panel', name: 'xfce4-panel' },
  { program: '/usr/bin/xfconf-query', name: 'xfconf' },
  { program: '/usr/bin/pkexec', name: 'pkexec' },
  { program: '/usr/lib/polkit-1/polkitd', name: 'polkitd' },
  // PHP's own server will do. With these two in front, no Apache comes along.
  { program: '/usr/share/roundcube', name: 'php-cgi roundcube-core roundcube-sqlite3' },
  { program: '/usr/share/mediawiki', name: 'micro-httpd mediawiki php-sqlite3' },
];

const missing = servers.filter(({ program }) => !existsSync(program)).map(({ name }) => name);
if (missing.length > 0) {
  installPackages(missing, `These tests need programs of the system: install the packages ${missing.join(' ')}.`);
}
