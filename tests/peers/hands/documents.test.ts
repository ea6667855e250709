import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runsCommands } from '../../../runtime/security/programs.ts';
import { findChromium } from '../../../scripts/find-chromium.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playHands } from './play-hands.ts';

const [altKey, f11Key] = [18, 122];

test('a table of billions of cells is read and changed, and its macros are known as such', async () => {
  const { start, hands, windowOf, element, act, quiet } = await playHands();
  const file = join(tempFolder(), 'Umsatz.csv');
  writeFileSync(file, 'Name,Betrag\nMüller,12\nSumme,=B2*2\n');
  start('soffice', '--calc', '--norestore', '--nologo', '--infilter=CSV:44,34,76,1', file);
  const window = await windowOf('Umsatz.csv');
  await quiet();
  const { nodes } = await hands.call('tree', { hwnd: window, depth: 40, maxNodes: 2000 });
  const cells = nodes.filter(({ role }) => role === 'dataitem').map(({ name, value }) => `${name}=${value}`);
  expect(cells).toEqual(['A1=Name', 'B1=Betrag', 'A2=Müller', 'B2=12', 'A3=Summe', 'B3=24']);

  await act(window, await element(window, ({ name }) => name === 'B2'), 'click');
  await hands.call('type', { text: '21\n' });
  await expect.poll(async () => (await element(window, ({ name }) => name === 'B3')).value).toBe('42');
  const [empty] = (await hands.call('find', { hwnd: window, name: 'C4' })).nodes;
  expect(empty).toMatchObject({ role: 'dataitem', value: '' });

  const inFront = async () => (await hands.call('windows', {})).find(({ foreground }) => foreground);
  const runsCode = async () => runsCommands((await inFront())!);
  expect(await runsCode()).toBe(false);
  await hands.call('key', { vks: [altKey, f11Key] });
  await expect.poll(runsCode).toBe(true);
  const macros = await windowOf('BASIC Macros');
  await act(macros, await element(macros, ({ role, name }) => role === 'button' && name === 'New'), 'invoke');
  await windowOf('LibreOffice Basic');
  await expect.poll(runsCode).toBe(true);
});

test('a page in a browser is read, and a shown password is not pictured', async () => {
  const { start, hands, windowOf, element, act, quiet } = await playHands();
  const page = `<meta charset="utf-8"><title>Shop</title><label>Name <input></label><label>Password <input id="p" type="password" value="hunter2"></label>
    <button onclick="document.title = 'Thanks, ' + document.querySelector('input').value">Order</button>`;
  const file = join(tempFolder(), 'shop.html');
  writeFileSync(file, page);
  start(
    findChromium() ?? 'chromium',
    '--no-sandbox',
    '--no-first-run',
    '--password-store=basic',
    '--force-renderer-accessibility',
    `--user-data-dir=${tempFolder()}`,
    file,
  );
  const window = await windowOf('Shop');
  await expect.poll(() => element(window, ({ role }) => role === 'document').catch(() => undefined)).toBeDefined();
  await quiet();
  await act(window, await element(window, ({ role, name }) => role === 'edit' && name === 'Name'), 'click');
  await hands.call('type', { text: 'Zoë 日本' });
  const { nodes } = await hands.call('tree', { hwnd: window, depth: 40 });
  expect(nodes.find(({ role, name }) => role === 'edit' && name === 'Password')?.secret).toBe(true);
  expect(JSON.stringify(nodes)).not.toContain('hunter2');
  await act(window, await element(window, ({ name }) => name === 'Order'), 'invoke');
  await windowOf('Thanks, Zoë 日本');
});
