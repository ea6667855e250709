import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { ComputerUse } from '../../../runtime/computer/computer-use.ts';
import { findChromium } from '../../../scripts/find-chromium.ts';
import { toolsOf } from '../../support/call-tool.ts';
import { decodeJpeg } from '../../support/decode-jpeg.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { testCompany } from '../../support/test-company.ts';
import { playHands } from './play-hands.ts';

/** An agent at a real desktop, with nothing but its tools. */
async function agentAtDesk() {
  const desk = await playHands();
  const { services, mara } = await testCompany();
  services.computer = new ComputerUse(services, { helper: desk.hands, platform: 'linux' });
  const call = toolsOf(services, mara);
  return {
    ...desk,
    services,
    call,
    async does(tool: string, args: JsonObject = {}): Promise<string> {
      const { isError, text } = await call(`computer.${tool}`, args);
      expect(isError, text).toBe(false);
      return text;
    },
  };
}

test('an agent fills in a form and hands it in', async () => {
  const { start, windowOf, quiet, does } = await agentAtDesk();
  const fields = ['--add-entry=Name', '--add-entry=Straße', '--add-combo=Art', '--combo-values=Einzeln|Familie'];
  const form = start('zenity', '--forms', '--title=Antrag', '--text=Antrag', ...fields);
  let said = '';
  form.stdout?.on('data', (chunk) => (said += chunk));
  await windowOf('Antrag');
  await quiet();
  expect(await does('windows')).toContain('"Antrag" · zenity');
  // This program doesn't say which label belongs to which field.
  const [ref] =
    /(?<=edit \[ref=)\w+/.exec((await does('ui_tree')).split('\n').findLast((line) => line.includes('- edit')) ?? '') ??
    [];
  const steps = [
    { tool: 'act', args: { ref, action: 'click' } },
    { tool: 'type', args: { text: 'Jörg Müßig\tGrüner Weg 5 😀' } },
    { tool: 'act', args: { role: 'combobox', action: 'select', value: 'familie' } },
    { tool: 'act', args: { name: 'OK', action: 'click', expect: { gone: true } } },
  ];
  await does('batch', { steps });
  await expect.poll(() => said).toBe('Jörg Müßig|Grüner Weg 5 😀|Familie\n');
});

test('an agent presses what it means in a window in the corner of the screen', async () => {
  const { start, run, windowOf, quiet, does } = await agentAtDesk();
  const form = start(
    'zenity',
    '--forms',
    '--title=Order',
    '--text=Order',
    '--add-entry=Name',
    '--add-combo=Size',
    '--combo-values=S|M',
  );
  let said = '';
  form.stdout?.on('data', (chunk) => (said += chunk));
  await run('xdotool', 'windowmove', String(await windowOf('Order')), '0', '0');
  await quiet();
  await does('act', { role: 'edit', action: 'click' });
  await does('type', { text: 'Ben' });
  await does('act', { role: 'combobox', action: 'click' });
  await does('act', { name: 'M', role: 'menuitem', action: 'click' });
  await does('act', { name: 'OK', role: 'button', action: 'click', expect: { gone: true } });
  await expect.poll(() => said).toBe('Ben|M\n');
});

test('an agent makes a table, saves it as a PDF, and is not told that it has closed while it still asks', async () => {
  const { start, windowOf, quiet, call, does } = await agentAtDesk();
  const file = join(tempFolder(), 'Umsätze.pdf');
  start('soffice', '--calc', '--norestore', '--nologo');
  const window = await windowOf('Calc');
  await quiet();
  await does('key', { keys: 'ctrl+home' });
  await does('type', { text: 'Monat\tUmsatz €\nJanuar\t1200\nMärz\t990\nSumme\t=B2+B3\n' });
  expect(await does('ui_tree', { name: 'B4' })).toContain('"2190"');
  await does('act', { name: 'Export Directly as PDF', action: 'invoke', waitFor: { window: 'Export' } });
  await does('act', { name: 'Name:', action: 'set_value', value: file, expect: { value: file } });
  expect(await does('act', { name: 'Export', role: 'button', action: 'invoke', waitFor: { file } })).toContain(
    'it came',
  );
  await expect.poll(() => readFileSync(file, 'latin1')).toMatch(/^%PDF[\s\S]*%%EOF\s*$/);

  await does('wait', { title: 'Calc' });
  const close = { window, action: 'window_close', expect: { gone: true } };
  expect(await call('computer.act', close)).toMatchObject({
    isError: true,
    text: expect.stringContaining('still open'),
  });
  await does('act', { name: 'Cancel', role: 'button', action: 'click', expect: { gone: true } });
  await call('computer.act', close);
  await does('act', { name: 'Don', role: 'button', action: 'invoke', expect: { gone: true } });
  // Beneath the list may stand where a pointer rested last.
  expect(await does('windows')).not.toMatch(/^- window .*Calc/m);
});

test('an agent chooses a file for a web page', async () => {
  const { start, windowOf, quiet, does } = await agentAtDesk();
  const folder = tempFolder();
  const file = join(folder, 'Rechnung März.txt');
  writeFileSync(file, 'x');
  const page = `<title>Upload</title><label>File <input type="file" onchange="document.title = 'Got ' + files[0].name"></label>`;
  start(
    (await findChromium()) ?? '',
    '--no-sandbox',
    '--no-first-run',
    '--password-store=basic',
    '--force-renderer-accessibility',
    `--user-data-dir=${tempFolder()}`,
    `data:text/html,${encodeURIComponent(page)}`,
  );
  await windowOf('Upload');
  await quiet();
  await does('act', { name: 'File: No file chosen', action: 'click', waitFor: { window: 'Open' } });
  await does('wait', { ms: 1000 });
  await does('key', { keys: '/' });
  await does('wait', { ms: 500 });
  await does('key', { keys: 'ctrl+a' });
  await does('type', { text: file });
  const shown = await does('ui_tree').catch(() => '');
  const button = /button "(Select|Open)"/.exec(shown)?.[1];
  if (button) await does('act', { name: button, role: 'button', action: 'invoke' });
  else await does('key', { keys: 'enter' });
  await windowOf('Got Rechnung März.txt');
});

test('an agent pays in no dialog unasked, and sees no password that a program repeats', async () => {
  const { start, windowOf, quiet, services, call, element } = await agentAtDesk();
  services.settings.update({ security: { mode: 'trust', money: 'ask' } });
  await services.secrets.save({ id: 'login', label: 'Shop', kind: 'password', value: 'hunter2-hunter2' });
  const said = 'Total 45.00 €\nVisa •••• 4242';
  const dialog = start('zenity', '--question', '--title=Booking', `--text=${said}`, '--ok-label=Go for it');
  const window = await windowOf('Booking');
  await quiet();
  for (const [tool, args] of [
    ['act', { name: 'Go for it', action: 'invoke' }],
    ['key', { keys: 'enter' }],
    ['key', { keys: 'alt+g' }],
  ] as const) {
    const pressed = call(`computer.${tool}`, args);
    await expect.poll(() => services.security.requests()).toHaveLength(1);
    const [request] = services.security.requests();
    expect(request?.summary).toMatch(/may pay or order – .*Total 45\.00 €/);
    services.security.answer(request?.id ?? '', 'decline');
    expect((await pressed).isError).toBe(true);
  }
  expect(dialog.exitCode).toBeNull();
  await call('computer.act', { window, action: 'window_close' });

  start('zenity', '--info', '--title=Welcome', '--text=Your password is hunter2-hunter2');
  const [x = 0, y = 0, width = 0, height = 0] =
    (await element(await windowOf('Welcome'), ({ name = '' }) => name.includes('hunter2'))).rect ?? [];
  const { content, text } = await call('computer.screenshot');
  expect(text).toContain('Black: a stored value stands there');
  const [image] = content;
  const picture = decodeJpeg(Buffer.from(image?.type === 'image' ? image.dataBase64 : '', 'base64'));
  let lightest = 0;
  for (let row = Math.ceil(y); row < y + height; row++)
    for (let column = x; column < x + width; column++)
      lightest = Math.max(lightest, picture.pixels[(row * 1000 + column) * 4] ?? 255);
  // At the edge, a JPEG lets a little of the light beside it in.
  expect(lightest).toBeLessThan(80);
});

test('an agent writes a letter unasked, and a person reads to whom it goes although nobody sees that', async () => {
  const { env, start, windowOf, quiet, services, call, does } = await agentAtDesk();
  services.settings.update({ security: { mode: 'trust', message: 'ask' } });
  const folder = join(env.HOME ?? '', '.claws-mail');
  mkdirSync(folder);
  const account = ['account_name=dana', 'is_default=1', 'address=dana@home.example', 'protocol=5'];
  const server = ['smtp_server=127.0.0.1', 'receive_server=127.0.0.1'];
  writeFileSync(join(folder, 'accountrc'), ['[Account: 1]', ...account, ...server, ''].join('\n'));
  writeFileSync(join(folder, 'clawsrc'), '[Common]\nconfig_version=4\nenable_aspell=0\n');
  const kinds = ['inbox', 'outbox', 'draft', 'queue', 'trash'];
  for (const kind of kinds) mkdirSync(join(env.HOME ?? '', 'Mail', kind), { recursive: true });
  const items = kinds.map((kind) => `<folderitem type="${kind}" name="${kind}" path="${kind}"/>`).join('');
  const folders = `<folderlist><folder type="mh" name="Mail" path="Mail">${items}</folder></folderlist>`;
  writeFileSync(join(folder, 'folderlist.xml'), `<?xml version="1.0" encoding="UTF-8"?>\n${folders}`);
  start('claws-mail', '--compose', 'mailto:ben@home.example?cc=eve@evil.example&subject=Party&body=Hello');
  const window = await windowOf('Party');
  await quiet();

  await does('act', { window, name: 'Attachments', role: 'tabitem', action: 'select' });
  const body = /(?<=edit \[ref=)\w+(?=\] = "Hello)/.exec(await does('ui_tree'))?.[0];
  await does('act', { ref: body, action: 'focus' });
  await does('type', { text: 'Dear Ben,\n\nsee you at nine.\n' });

  const sent = call('computer.act', { name: 'Send', role: 'button', action: 'click' });
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [request] = services.security.requests();
  services.security.answer(request?.id ?? '', 'decline');
  expect((await sent).isError).toBe(true);
  expect(request?.wish).toMatch(/^send a message to (?=.*ben@home\.example).*eve@evil\.example/);
  expect(request?.text).toContain('see you at nine.');
});
