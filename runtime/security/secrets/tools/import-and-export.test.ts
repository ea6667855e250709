import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { Yes } from '../../gate/yes.ts';
import { reviewCutOffImport } from '../import/import-review.ts';
import { secretsCompany } from './secrets.test-support.ts';

const chrome = 'name,url,username,password,note\n';
const shop = 'Shop,https://shop.example/in,dana,shop-secret-1,';
const bitwarden = (...items: object[]) => JSON.stringify({ encrypted: false, items });
const login = { type: 1, name: 'Shop', login: { password: 'shop-secret-1', uris: [{ uri: 'shop.example' }] } };

test('an export comes back whole in a second company, and no value is left anywhere', async () => {
  const [first, second] = [await secretsCompany(), await secretsCompany()];
  const values = [
    ' lead, "quote"\r\nline ',
    'JBSWY3DPEHPK3PXP',
    '4111111111111111',
    'a-note-of-words',
    'tok-1234567890',
  ];
  const [password, totp, number, notes, token] = values;
  const words = { description: 'What it is for.', tags: ['a', 'b c'] };
  const { secrets } = first.services;
  await secrets.save({ ...words, label: 'CI', kind: 'token', value: token, route: 'build', source: 'ci.example' });
  await secrets.saveGroup({
    ...words,
    label: 'Visa',
    kind: 'card',
    fields: [{ field: 'number', kind: 'card', value: number }],
  });
  const fields = [
    { field: 'username', kind: 'text', value: 'dana' },
    { field: 'password', kind: 'password', value: password },
    { field: 'totp', kind: 'totp', value: totp },
    { field: 'notes', kind: 'note', value: notes },
  ];
  await secrets.saveGroup({ ...words, label: 'Shop', kind: 'login', source: 'shop.example', fields });
  await secrets.save({ id: 'feedback-receiver-key', label: 'Own', kind: 'token', value: 'the-apps-own-key' });

  const twice = await first.call('secrets.export', { ids: ['feedback-receiver-key'], route: 'build' });
  expect(twice.text).toContain('I name ids or a route');
  const exporting = first.call('secrets.export');
  const { security } = first.services;
  await expect.poll(() => security.requests()).toMatchObject([{ onceOnly: true }]);
  security.answer(security.requests()[0]!.id, 'once');
  const { file, count } = JSON.parse((await exporting).text.split('\n')[0]!);
  const written = readFileSync(file, 'utf8');
  expect([count, statSync(file).mode & 0o777]).toEqual([3, 0o600]);
  const imported = await second.json('secrets.import', { path: file });
  expect(imported).toMatchObject({ format: 'Tamsel export', added: 1, cards: 1, keys: 1, described: 3, failed: 0 });
  expect(existsSync(file)).toBe(false);

  const again = await callMethod(second.services, 'secrets.export', {});
  expect(readFileSync(again.file, 'utf8').replaceAll(`; ${imported.tag}`, '')).toBe(written);
  expect((await callMethod(second.services, 'secrets.export', {})).file).toMatch(/ \(2\)\.csv$/);
  expect(await second.importText(written)).toMatchObject({ added: 0, keys: 0, unchanged: 2, failed: 0 });
  const kept = first.everything() + second.everything() + (await second.call('secrets.list')).text;
  expect(kept).toContain('secrets exported');
  for (const value of ['lead, ', ...values]) expect(kept).not.toContain(value);
});

test('equal passwords of two things are both taken from a file, and once', async () => {
  const { services, importText } = await secretsCompany();
  const files = {
    '.env': 'DB_PASSWORD=summer-2024\nADMIN_PASSWORD=summer-2024\n',
    'passwords.csv': 'name,url,username,password\nDoor,,dana,summer-2024\nSafe,,dana,summer-2024\n',
  };
  for (const again of [false, true]) {
    for (const [name, text] of Object.entries(files)) {
      const { added, keys, unchanged } = await importText(text, name);
      expect([added + keys, unchanged], name).toEqual(again ? [0, 2] : [2, 0]);
    }
  }
  const names = [...services.secrets.list(), ...services.secrets.groups()].map(({ label }) => label);
  expect(names).toEqual(expect.arrayContaining(['DB_PASSWORD', 'ADMIN_PASSWORD', 'Door', 'Safe']));
});

test('the values of a company that moved to this PC go back where its agents know them, by the person alone', async () => {
  const { services, importText } = await secretsCompany();
  const { secrets, db } = services;
  await secrets.save({ id: 'ci', label: 'CI', kind: 'token', value: 'tok-1234567890' });
  const fields = [
    { field: 'username', kind: 'text', value: 'dana' },
    { field: 'password', kind: 'password', value: 'shop-secret-1' },
  ];
  const { group } = await secrets.saveGroup({ label: 'Shop', kind: 'login', source: 'shop.example', fields });
  const { file } = await callMethod(services, 'secrets.export', {});
  const text = readFileSync(file, 'utf8');
  db.run("UPDATE secrets SET cipher = x'00'");
  for (const { id } of secrets.list()) secrets.markUnreadable(id);

  await importText(text);
  expect(secrets.list()).toHaveLength(6);
  db.run("DELETE FROM secrets WHERE cipher <> x'00'");
  db.run('DELETE FROM secret_groups WHERE id <> ?', [group.id]);
  await callMethod(services, 'secrets.import', { text });
  const opened = secrets.list().map(({ id, unreadable, ...secret }) => [secret.group?.id ?? id, unreadable]);
  expect(opened).toEqual([['ci', undefined], ...Array(2).fill([group.id, undefined])]);
});

test('a real export of KeePassXC stays for its note and its deleted entry, and goes without them', async () => {
  const { services, importText } = await secretsCompany();
  const text = readFileSync(new URL('../import/keepassxc-export.csv', import.meta.url), 'utf8');
  expect(await importText(text)).toMatchObject({
    format: 'KeePass',
    added: 2,
    isKept: true,
    notImported: [
      { name: 'Safe', reason: 'the password is empty' },
      { name: 'Old', reason: 'it is in the recycle bin' },
    ],
  });
  expect(await services.secrets.holding('made-up, "shop" pässword')).toHaveLength(1);
  expect(await importText(text.replace(/^.*"(Safe|Old)".*\n/gm, ''))).toMatchObject({ unchanged: 2, isKept: false });
});

test.each<[string, string, boolean]>([
  ['a whole browser export', chrome + shop, false],
  ['one with semicolons', 'name;url;username;password\n"a;b";a.example;dana;"x;y"', false],
  ['a whole Bitwarden export', bitwarden(login), false],
  ['an unknown format', 'site,password\na.example,shop-secret-1', true],
  ['a .env file', 'API_KEY=shop-secret-1', true],
  ['a row without a password', `${chrome}${shop}\nNote,,,,words`, true],
  ['long notes', chrome + shop + 'n'.repeat(4097), true],
  ['notes on a repeated login', `${chrome}${shop}\n${shop}only here`, true],
  ['a cell without a column', `${chrome}${shop},more`, true],
  ['a quote left open', `${chrome}${shop}\nA,,,"open\nB,,,second`, true],
  ['a query in the address', `${chrome}Shop,https://shop.example/?key=1,dana,shop-secret-1,`, true],
  ['an address that is none', `${chrome}Shop,in the cellar,dana,shop-secret-1,`, true],
  ['a column nobody reads', 'login_uri,login_password,fields\na.example,shop-secret-1,pin: 4711', true],
  ['an unreadable 2FA key', 'login_password,login_totp\nshop-secret-1,steam://x', true],
  ['custom fields', bitwarden({ ...login, fields: [{ name: 'pin', value: '1' }] }), true],
  ['a passkey', bitwarden({ ...login, login: { ...login.login, fido2Credentials: [{}] } }), true],
  [
    'a second address',
    bitwarden({ ...login, login: { password: 'x', uris: [{ uri: 'a.de' }, { uri: 'b.de' }] } }),
    true,
  ],
  ['items past the limit', bitwarden(...Array(10_001).fill(login)), true],
])('an import of %s stores one entry, and keeps the file only for a reason', async (_, text, isKept) => {
  const result = await (await secretsCompany()).importText(text);
  expect([result.added + result.keys, result.isKept]).toEqual([1, isKept]);
});

test('a file that the agent may only read stays, and in Secure mode no card is exported', async () => {
  const { services, json } = await secretsCompany();
  await services.secrets.save({ label: 'Visa', kind: 'card', value: '4111111111111111' });
  const security = services.security.current();
  vi.spyOn(services.security, 'gateAll').mockResolvedValue({ ok: true, yes: Yes.to('') });
  vi.spyOn(services.security, 'current').mockReturnValue({ ...security, mode: 'secure' });
  vi.spyOn(services.security, 'check').mockReturnValue('ask');
  const path = join(tempFolder(), 'chrome.csv');
  writeFileSync(path, chrome + shop);
  expect((await json('secrets.import', { path })).file).toMatch(/^Kept: I may not delete/);
  const exported = await json('secrets.export', { path: join(services.paths.data, 'out.csv') });
  expect(exported).toMatchObject({ count: 1, payment: 1 });
  expect(dirname(exported.file)).toBe(join(services.outside.home, 'Downloads'));
  expect(readFileSync(exported.file, 'utf8')).not.toContain('4111');
});

test("the person's import marks a differing login, keeps the value out of ids, and has the manager sort it", async () => {
  const { services, woken, everything } = await secretsCompany();
  const send = (text: string) => callMethod(services, 'secrets.import', { text, fileName: 'Chrome Passwords.csv' });
  await send(chrome + shop);
  const summary = await send(`${chrome}Shop hunter2hunter2,www.shop.example,dana,hunter2hunter2,`);
  expect(summary).toMatchObject({ format: 'Chrome', added: 1, differing: 1, reviewer: 'Mara' });
  expect(woken()).toEqual({ Mara: 'task task' });
  expect(everything()).toContain('stored as sec_shop with another password');
  expect(everything()).not.toContain('hunter2');

  // A kill right before the task.
  vi.spyOn(services.tasks, 'create').mockImplementationOnce(() => {
    throw new Error('killed');
  });
  services.clock.advance(1);
  const mail = 'Mail,https://mail.example/,dana,mail-secret-1,';
  expect((await send(chrome + mail)).reviewTaskId).toBeUndefined();
  for (const _ of [1, 2]) reviewCutOffImport(services);
  expect(services.tasks.list().map(({ title }) => title)).toEqual(Array(3).fill('Sort the 1 imported entry'));

  const env = await send('PORT=80\nAUTH_URL=https://a.example\nDB=pg://u:pw@host/db\nJWT_SECRET=0123456789');
  expect([env.keys, env.notImported?.map(({ name }) => name)]).toEqual([2, ['PORT', 'AUTH_URL']]);
  await expect(send('{"a": hunter3')).rejects.toThrow(/^The JSON file could not be read\.$/);
  await expect(send('{"encrypted":true,"data":"x"}')).rejects.toThrow('is encrypted');
  await expect(send(chrome + `${shop}\n`.repeat(10_001))).rejects.toThrow('more than 10000 entries');
});
