import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { decodeEntities } from '../../../common/text/html-entities.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { applySignInEntries } from './apply-sign-in-entries.ts';
import { listAppImage } from './desktop-entry.ts';
import type { LauncherContext } from './launcher-context.ts';
import { taskDefinition } from './task-definition.ts';
import { armDueStart } from './windows-task.ts';

/** Notes what would run. What `fail` names does not succeed. */
function onSystem(platform: NodeJS.Platform) {
  const home = tempFolder();
  const ran: string[] = [];
  const lines: string[] = [];
  const fail = new Set<string>();
  const context: LauncherContext = {
    platform,
    packaged: true,
    testMode: false,
    executable: '/opt/Tam "sel/tamsel',
    args: ['/opt/my app/desktop.js', '--launcher'],
    name: 'Tamsel studio',
    company: 'studio',
    user: 'PC\\ada',
    uid: 501,
    home,
    configHome: join(home, 'config'),
    dataDir: join(home, 'data'),
    icon: '/opt/icon.png',
    async run(program, args) {
      ran.push([program, ...args].join(' ').replaceAll(home, '~'));
      const fails = [...fail].some((word) => args.includes(word));
      return { code: fails ? 1 : 0, stdout: '', stderr: fails ? 'no\n' : '' };
    },
    log: (line) => void lines.push(line),
  };
  const apply = async (on: boolean) => {
    await applySignInEntries(on, context);
    return ran.splice(0);
  };
  return { home, context, lines, fail, ran, apply };
}

test('Windows gets one task, which follows the app and takes a due start after an update', async () => {
  const { context, lines, fail, ran, apply } = onSystem('win32');
  const task = 'Tamsel studio launcher for PC-ada';
  const create = `schtasks /Create /TN ${task} /XML ~/data/tmp/launcher-task.xml /F`;
  const record = join(context.dataDir, 'launcher.json');
  const due = () => JSON.parse(readFileSync(record, 'utf8')).due;
  expect(await apply(false)).toEqual([]);
  expect(await apply(true)).toEqual([create]);
  expect(await apply(true)).toEqual([`schtasks /Query /TN ${task}`]);
  fail.add('/Query');
  expect(await apply(true)).toEqual([`schtasks /Query /TN ${task}`, create]);

  const next = Date.now() + 3_600_000;
  writeFileSync(join(context.dataDir, 'next-due.json'), JSON.stringify({ at: next }));
  await armDueStart(true, 'person', context);
  expect([ran.splice(0), due()]).toEqual([[], null]);
  await armDueStart(true, 'update', context);
  expect([ran.splice(0), due()]).toEqual([[create], next]);
  expect(readdirSync(join(context.dataDir, 'tmp'))).toEqual([]);

  fail.clear();
  fail.add('/Delete');
  await apply(false);
  expect([existsSync(record), lines]).toEqual([true, ['launcher task not removed: no']]);
  fail.clear();
  await apply(false);
  expect(existsSync(record)).toBe(false);
});

test('a task’s texts cannot leave their elements', () => {
  const facts = { executable: "C:\\O'Neill & <co>\\t.exe", args: ['a b\\', '--x'], name: '<Tamsel>', user: 'PC\\a&b' };
  const text = taskDefinition(facts, Date.UTC(2026, 0, 2, 3, 4, 5));
  expect(text).toContain('<StartBoundary>2026-01-02T03:04:05Z</StartBoundary>');
  expect(text).toContain('<Command>C:\\O&#39;Neill &amp; &lt;co&gt;\\t.exe</Command>');
  expect(text).toContain('<Arguments>&quot;a b\\\\&quot; --x</Arguments>');
  const [, query = ''] = /<Subscription>(.*)<\/Subscription>/.exec(text) ?? [];
  expect(decodeEntities(decodeEntities(query))).toContain(
    'EventID=1000]] and *[EventData[Data="C:\\O\'Neill & <co>\\t.exe"]]',
  );
});

test('macOS gets an agent, which is loaded only when it changed', async () => {
  const { home, apply } = onSystem('darwin');
  const label = 'com.falwicklab.ostrel.launcher.studio';
  const unload = `launchctl bootout gui/501/${label}`;
  expect(await apply(false)).toEqual([]);
  expect(await apply(true)).toEqual([unload, `launchctl bootstrap gui/501 ~/Library/LaunchAgents/${label}.plist`]);
  const agent = readFileSync(join(home, 'Library/LaunchAgents', `${label}.plist`), 'utf8');
  expect(agent).toContain('<string>/opt/Tam &quot;sel/tamsel</string>\n    <string>/opt/my app/desktop.js</string>');
  expect([await apply(true), await apply(false)]).toEqual([[], [unload]]);
  expect(readdirSync(join(home, 'Library/LaunchAgents'))).toEqual([]);
});

test('macOS has one login item, which is the first company’s', async () => {
  const { context, apply } = onSystem('darwin');
  let isOn = false;
  const set = vi.fn(async (on: boolean) => void (isOn = on));
  context.loginItem = { isOn: async () => isOn, set };
  await apply(true);
  expect(set).not.toHaveBeenCalled();
  context.company = null;
  for (const on of [true, true, false]) await apply(on);
  const words = ['--background', '--launcher'];
  expect(set.mock.calls).toEqual([
    [true, words],
    [false, words],
  ]);
});

test('Linux gets an autostart entry and a timer', async () => {
  const { context, apply, lines, fail } = onSystem('linux');
  const timer = 'tamsel-studio-launcher.timer';
  const reload = 'systemctl --user daemon-reload';
  expect(await apply(true)).toEqual([reload, `systemctl --user enable --now ${timer}`]);
  expect(await apply(true)).toEqual([]);
  const read = (path: string) => readFileSync(join(context.configHome, path), 'utf8');
  expect(read('systemd/user/tamsel-studio-launcher.service')).toContain(
    'ExecStart="/opt/Tam \\"sel/tamsel" "/opt/my app/desktop.js" --launcher\n',
  );
  expect(read('autostart/tamsel-studio.desktop')).toContain(
    'Exec="/opt/Tam \\\\"sel/tamsel" "/opt/my app/desktop.js" "--launcher"\n',
  );
  expect(await apply(false)).toEqual([`systemctl --user disable --now ${timer}`, reload]);
  expect([readdirSync(join(context.configHome, 'autostart')), await apply(false)]).toEqual([[], []]);
  fail.add('daemon-reload');
  expect(await apply(true)).toEqual([reload]);
  expect(lines).toEqual(['no systemd user session: the app starts at sign-in only']);
  expect(readdirSync(join(context.configHome, 'systemd/user'))).toEqual([]);
  fail.clear();
  expect(await apply(true)).toHaveLength(2);
});

test('an AppImage lists itself where it lies', () => {
  const home = tempFolder();
  const icon = join(home, 'icon.png');
  writeFileSync(icon, 'picture');
  listAppImage('/home/ada/100% $mine/Tamsel.AppImage', icon, home);
  const entry = readFileSync(join(home, 'applications/tamsel.desktop'), 'utf8');
  expect(entry).toContain('\nExec="/home/ada/100%% \\\\$mine/Tamsel.AppImage" %U\n');
  expect(readFileSync(/^Icon=(.*)$/m.exec(entry)?.[1] ?? '', 'utf8')).toBe('picture');
});
