import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { totalmem } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openLinuxServices } from '../../../desktop/platform/linux/services/linux-services.ts';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { playSession, type Session } from './play-session.ts';

async function openServices({ env }: Session) {
  const said: string[] = [];
  const services = await openLinuxServices({ env, icon: 'app/ui/icon.png', log: (line) => said.push(line) });
  onTestFinished(() => services.close());
  return { ...services, said };
}

test('shortcuts, idle time, screens and clipboard of a real screen', async () => {
  const session = await playSession();
  const { shortcuts, idleSeconds, memory, screens, clipboard } = await openServices(session);
  const other = await openServices(session);
  const keys = 'Control+Alt+Shift+X';
  let pressed = 0;
  expect(await shortcuts!.register(keys, () => pressed++)).toBe(true);
  expect(await other.shortcuts!.register(keys, () => {})).toBe(false);
  await session.run('xdotool', 'key', 'ctrl+alt+x', 'ctrl+alt+shift+x');
  await session.run('xdotool', 'key', 'Num_Lock', 'ctrl+alt+shift+x');
  await expect.poll(() => pressed).toBe(2);
  expect(await idleSeconds!()).toBeLessThan(60);
  const { totalKb, freeKb } = await memory!();
  expect([totalKb * 1024, freeKb < totalKb]).toEqual([totalmem(), true]);
  shortcuts!.release(keys);
  expect(await other.shortcuts!.register(keys, () => {})).toBe(true);

  const desk = await Desk.connect(session.env.DISPLAY!);
  onTestFinished(() => desk.close());
  const window = desk.client.AllocID();
  desk.do('CreateWindow', window, desk.root, 100, 50, 30, 20, 0, 0, 0, 0, {
    backgroundPixel: 0x10_20_30,
    overrideRedirect: 1,
  });
  desk.do('MapWindow', window);
  await desk.settled();
  const [screen] = await screens!.list();
  expect(screen).toMatchObject({ area: { x: 0, y: 0, width: 1000, height: 700 }, scale: 1, primary: true });
  const { pixels } = await screens!.capture({ x: 110, y: 60, width: 2, height: 1 });
  expect([...pixels.subarray(4, 7)]).toEqual([0x10, 0x20, 0x30]);
  await expect(screens!.capture({ x: 990, y: 0, width: 100, height: 100 })).rejects.toThrow();

  const long = `äöü ${'x'.repeat(500_000)}`;
  for (const text of [long, '', 'short']) {
    await clipboard.write(text);
    expect(await session.run('xclip', '-selection', 'clipboard', '-o', '-t', 'UTF8_STRING')).toBe(text);
  }
});

test('of two screens, the main one comes first', async () => {
  const session = await playSession();
  await session.run('xrandr', '--setmonitor', 'left', '600/160x700/180+0+0', 'screen');
  await session.run('xrandr', '--setmonitor', '*right', '400/100x700/180+600+0', 'none');
  const { screens } = await openServices(session);
  expect(await screens!.list()).toMatchObject([
    { area: { x: 600, width: 400 }, primary: true },
    { area: { x: 0, width: 600 }, primary: false },
  ]);
});

test('trash takes a file of any name', async () => {
  const session = await playSession();
  const { trash } = await openServices(session);
  const file = join(session.env.HOME!, '-notes.txt');
  writeFileSync(file, 'x');
  await trash!(file);
  expect(existsSync(file)).toBe(false);
  expect(existsSync(join(session.env.HOME!, '.local/share/Trash/files/-notes.txt'))).toBe(true);
  await expect(trash!(file)).rejects.toThrow('could not be moved to the trash');
});

test('the desktop tells when it turns dark', async () => {
  const session = await playSession();
  const { theme } = await openServices(session);
  expect(theme!.isDark()).toBe(false);
  const turned = new Promise<void>((resolve) => theme!.onChange(resolve));
  await session.run('gsettings', 'set', 'org.gnome.desktop.interface', 'color-scheme', 'prefer-dark');
  await turned;
  expect(theme!.isDark()).toBe(true);
});

test('links and files open in the person’s own programs', async () => {
  const session = await playSession();
  const env = Object.assign(session.env, { XDG_CURRENT_DESKTOP: 'GNOME' });
  const home = env.HOME!;
  const opened = join(home, 'opened');
  const script = join(home, 'open.sh');
  writeFileSync(script, `#!/bin/sh\necho "$1" >> ${opened}\n`, { mode: 0o755 });
  const kinds = ['x-scheme-handler/https', 'text/plain', 'inode/directory'];
  for (const folder of ['.local/share/applications', '.config']) mkdirSync(join(home, folder), { recursive: true });
  const program = `[Desktop Entry]\nType=Application\nName=Test\nExec=${script} %u\nMimeType=${kinds.join(';')};\n`;
  writeFileSync(join(home, '.local/share/applications/test.desktop'), program);
  writeFileSync(
    join(home, '.config/mimeapps.list'),
    `[Default Applications]\n${kinds.map((kind) => `${kind}=test.desktop\n`).join('')}`,
  );
  const file = join(home, 'my notes.txt');
  writeFileSync(file, 'x');
  const { opener } = await openServices(session);
  await Promise.all([opener.link('https://example.com/?a=1&b=$(x)'), opener.path(file), opener.path(file, true)]);
  const lines = () => readFileSync(opened, 'utf8').trim().split('\n').sort();
  await expect.poll(lines).toEqual([home, file, 'https://example.com/?a=1&b=$(x)'].sort());
  await expect(opener.path(join(home, 'gone.txt'))).rejects.toThrow();
});
