import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { slugOf } from '../../../common/text/slug.ts';
import { type LauncherContext, toolMs } from './launcher-context.ts';
import { writeChanged } from './write-changed.ts';

/** Starts the app some time after sign-in, and again when that start failed. */
export async function applySystemdTimer(on: boolean, context: LauncherContext): Promise<void> {
  const { configHome, name, executable, args, run, log } = context;
  const base = `${slugOf(name)}-launcher`;
  const folder = join(configHome, 'systemd', 'user');
  const [service, timer] = [join(folder, `${base}.service`), join(folder, `${base}.timer`)];
  const systemctl = (...words: string[]) => run('systemctl', ['--user', ...words], toolMs);
  if (!on) {
    if (!existsSync(timer)) return;
    await systemctl('disable', '--now', `${base}.timer`);
    rmSync(timer);
    rmSync(service, { force: true });
    await systemctl('daemon-reload');
    return;
  }
  const title = name.replace(/[\r\n]/g, ' ');
  const command = [quoted(executable), ...args.map((arg) => (/^[\w./=@:+-]+$/.test(arg) ? arg : quoted(arg)))];
  const changed = [
    writeChanged(service, [
      '[Unit]',
      `Description=${title}: keep agents running`,
      '',
      '[Service]',
      'Type=simple',
      `ExecStart=${command.join(' ')}`,
      'Restart=on-failure',
      'RestartSec=30',
      // Other companies, and the helper that wakes this one, may have been started from here, and go on without it.
      'KillMode=process',
      '',
    ]),
    writeChanged(timer, [
      '[Unit]',
      `Description=${title}: start after sign-in`,
      '',
      '[Timer]',
      'OnStartupSec=2min',
      `Unit=${base}.service`,
      '',
      '[Install]',
      'WantedBy=timers.target',
      '',
    ]),
  ];
  if (!changed.includes(true)) return;
  const failed = (why: string) => {
    log(why);
    // So that the next start of the app tries again.
    for (const file of [service, timer]) rmSync(file, { force: true });
  };
  if ((await systemctl('daemon-reload')).code !== 0) {
    return failed('no systemd user session: the app starts at sign-in only');
  }
  const { code, stderr } = await systemctl('enable', '--now', `${base}.timer`);
  if (code !== 0) failed(`launcher timer not enabled: ${stderr.trim()}`);
}

function quoted(word: string): string {
  return `"${word.replace(/[\\"]/g, '\\$&').replaceAll('%', '%%').replaceAll('$', '$$$$')}"`;
}
