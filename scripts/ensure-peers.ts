// The real programs under tests/peers have an install of their own. It is made anew when their lock file has changed.
import { execSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const folder = fileURLToPath(new URL('../tests/peers', import.meta.url));
const wanted = readFileSync(`${folder}/package-lock.json`, 'utf8');
const stamp = `${folder}/node_modules/.installed-lock`;

if (!existsSync(stamp) || readFileSync(stamp, 'utf8') !== wanted) {
  execSync('npm ci', { cwd: folder, stdio: 'inherit' });
  writeFileSync(stamp, wanted);
}

// The mail tests start a Dovecot of their own. Only a system's package manager has it.
if (!existsSync('/usr/sbin/dovecot')) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) {
    console.error('The mail tests need Dovecot at /usr/sbin/dovecot: install the package dovecot-imapd.');
    process.exit(1);
  }
  execSync('apt-get update && apt-get install -y --no-install-recommends dovecot-imapd', {
    stdio: 'inherit',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
}
