import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { LinuxShell } from '../../../desktop/platform/linux/linux-shell.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playScreen } from './play-screen.ts';

const [red, address] = ['#cc2222', 'https://float.ot-file.invalid/'];
const body = `<body style="background:${red};margin:0;overflow:hidden" onmousedown="pressed = true"><input autofocus>`;

test('a floating window stays over the program that the person works in, and takes their keys only when it should', async () => {
  const screen = await playScreen();
  const home = tempFolder();
  const env = emptyEnvironment(home, { DISPLAY: screen.display });
  const program = spawn('zenity', ['--entry', '--title=Program', '--width=600', '--height=400'], {
    env,
    stdio: 'ignore',
  });
  onTestFinished(() => void program.kill());
  const inFront = () => screen.hands('getwindowfocus', 'getwindowname');
  await expect.poll(inFront).toBe('Program');
  const shell = new LinuxShell({ env, profile: join(home, 'browser'), pageScripts: '' });
  onTestFinished(() => shell.close());
  const floating = await shell.openFloating({
    title: 'To-do',
    address,
    records: true,
    scale: 1,
    serve: async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body }),
  });
  floating.place({ x: 600, y: 380, width: 44, height: 44 }, 22);
  floating.show(false);
  await expect.poll(() => screen.color(622, 415)).toBe(red);
  // Its corners are the program's.
  expect(screen.color(601, 381)).not.toBe(red);
  screen.press(622, 415);
  await expect.poll(() => floating.run('globalThis.pressed')).toBe(true);
  expect(inFront()).toBe('Program');
  screen.hands('getwindowfocus', 'windowraise');
  await expect.poll(() => screen.color(622, 415)).toBe(red);

  floating.place({ x: 500, y: 300, width: 336, height: 128 }, 0);
  floating.show(true);
  await expect.poll(inFront).not.toBe('Program');
  await floating.run('document.querySelector("input").focus()');
  screen.hands('type', 'call Ada');
  await expect.poll(() => floating.run('document.activeElement.value')).toBe('call Ada');
  const chosen: string[] = [];
  floating.menu([
    { label: 'Open', run: () => chosen.push('open') },
    'line',
    { label: 'Hide', run: () => chosen.push('hide') },
  ]);
  await expect
    .poll(() => {
      screen.hands('key', 'Down', 'Return');
      return chosen.length;
    })
    .toBeGreaterThan(0);
  floating.show(false);
  await expect.poll(inFront).toBe('Program');
});
