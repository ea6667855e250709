import { createReadStream, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { debInstallCommand } from '../../../common/desktop/deb-install-command.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { type Spawn, spawnProcess } from '../../../machine/processes/spawn-process.ts';
import type { Download } from '../feed/download-file.ts';
import { type InstallAuthorization, InstallRefusal } from '../updater.ts';

const byHand = `Download the update, then run in a terminal: ${debInstallCommand}`;

/**
 * Runs as root. It gets the size and the checksum (SHA-512, in hex) as its arguments and the package on its standard
 * input, then the word to go on. It keeps the package where nobody else can write before it looks at it.
 */
const installScript = `LC_ALL=C; export LC_ALL; umask 022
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

const readyMark = 'tamsel-update ready';
const installedMark = 'tamsel-update installed';

interface DebInstall {
  update: Pick<Download, 'path' | 'sha512'>;
  log(text: string): void;
  spawn?: Spawn;
}

const pkexec = '/usr/bin/pkexec';

/**
 * The system asks for the password. The answer comes once that was right and the package is the one that the feed
 * names; nothing is installed before `run`.
 */
export async function installDeb({ update, log, spawn = spawnProcess }: DebInstall): Promise<InstallAuthorization> {
  const sum = Buffer.from(update.sha512, 'base64').toString('hex');
  const size = attempt(() => statSync(update.path).size);
  if (!size || sum.length !== 128) throw mismatchRefusal();

  const args = ['--disable-internal-agent', '/bin/sh', '-c', installScript, 'tamsel-update', String(size), sum];
  const child = spawn(pkexec, args, { cwd: '/', stdio: 'pipe' });
  const { stdin, stdout, stderr } = child;
  if (!stdin || !stdout || !stderr) throw debRefusal(127);
  const file = createReadStream(update.path, { end: size - 1 });
  let said = '';
  let problems = '';
  const ended = new Promise<number | null>((resolve) => {
    child.once('error', () => resolve(127));
    child.once('close', resolve);
  });
  const ready = new Promise<boolean>((resolve) => {
    stdout.setEncoding('utf8').on('data', (text: string) => {
      said = lastChars(said + text, 4_000);
      if (said.includes(readyMark)) resolve(true);
    });
    void ended.then(() => resolve(false));
  });
  stderr.setEncoding('utf8').on('data', (text: string) => (problems = lastChars(problems + text, 4_000)));
  // The script may end before it has read everything.
  stdin.on('error', () => {});
  file.on('error', () => stdin.end());
  file.pipe(stdin, { end: false });
  void ended.then((code) => {
    file.destroy();
    if (code === 0) return;
    const detail = lastChars(problems.trim(), 600);
    log(`update package install ended with ${code ?? 'a signal'}${detail && `: ${detail}`}`);
  });

  if (!(await ready)) throw debRefusal((await ended) || null);
  return {
    async run() {
      if (stdin.writable) stdin.end('install\n');
      const code = await ended;
      if (code !== 0 || !said.includes(installedMark)) throw debRefusal(code || null);
    },
    abort: () => void stdin.end(),
  };
}

const mismatchRefusal = () =>
  new InstallRefusal(
    'Not installed: the downloaded file does not match this release. Click to download it again.',
    'redownload',
  );

/** What the exit code of the install means for the person. */
function debRefusal(code: number | null): InstallRefusal {
  switch (code) {
    case 126:
      return new InstallRefusal('Not installed: the password window was closed. Click to try again.', 'retry', true);
    case 127:
      return new InstallRefusal(
        `Not installed: no password window could open here, or the password was not accepted. ${byHand}`,
        'manual',
      );
    case 12:
      return mismatchRefusal();
    case 14:
      return new InstallRefusal(
        'Not installed: another program is installing software right now. Try again in a few minutes.',
        'retry',
      );
    default:
      return new InstallRefusal(`Not installed: the system could not install the package. ${byHand}`, 'manual');
  }
}
