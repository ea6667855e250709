import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findChromium } from '../../../scripts/find-chromium.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playHands } from './play-hands.ts';

test('of two windows of one program that are called the same, each is read as itself or not at all', async () => {
  const { start, hands } = await playHands();
  const folder = tempFolder();
  const windows = async () => (await hands.call('windows', {})).filter(({ title }) => title.startsWith('Account'));
  const read = (hwnd: number) =>
    hands.call('tree', { hwnd, depth: 40 }).then(({ nodes }) => JSON.stringify(nodes), String);
  const numbers: number[] = [];
  for (const name of ['First', 'Second']) {
    const file = join(folder, `${name}.html`);
    writeFileSync(file, `<title>Account</title><button>${name} letter</button>`);
    const profile = `--user-data-dir=${join(folder, 'profile')}`;
    const quiet = ['--no-sandbox', '--no-first-run', '--password-store=basic', '--force-renderer-accessibility'];
    start(findChromium() ?? 'chromium', ...quiet, profile, '--new-window', file);
    await expect.poll(windows, { timeout: 60_000 }).toHaveLength(numbers.length + 1);
    numbers.push(...(await windows()).flatMap(({ hwnd }) => (numbers.includes(hwnd) ? [] : hwnd)));
    await expect.poll(() => read(numbers.at(-1)!), { timeout: 60_000 }).toContain(`${name} letter`);
  }
  const [first, second] = numbers as [number, number];
  expect(await read(second)).not.toContain('First letter');
  expect(await read(first)).not.toContain('Second letter');
  await hands.call('focus_window', { hwnd: first });
  await expect.poll(() => read(first)).toContain('First letter');
  expect(await read(second)).not.toContain('First letter');
});
