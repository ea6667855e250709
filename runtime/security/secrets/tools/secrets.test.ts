import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../../common/json.ts';
import { secretIdOf } from '../../../../common/secrets/secret-handles.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { noteColleagues } from '../../../visibility/colleague-turn.ts';
import { exportSecrets } from '../export/export-secrets.ts';
import { secretsCompany } from './secrets.test-support.ts';

test('a saved value is in no id, journal or message, and is stored once', async () => {
  const { services, json, call, say, conversationId, everything } = await secretsCompany();
  const value = 'correct-horse-9';
  const words = { name: `Door ${value}`, description: `It is ${value}`, id: value, source: value, value };
  const saved = await json('secrets.save', words);
  expect(saved.handle).toBe('secret://sec_door');
  expect(everything()).not.toContain(value);

  const line = await say(conversationId, `use ${value} please`);
  const again = await json('secrets.save', { name: 'Other', description: 'x', value, seq: line.seq });
  expect(again).toMatchObject({ handle: saved.handle, message: `Message #${line.seq} shows the handle now.` });
  expect(services.chats.message(line.id)?.body).toBe('use secret://sec_door please');
  expect((await call('secrets.save', { ...words, value: saved.handle })).isError).toBe(true);
});

test('a password that is used twice has an entry for each account, which changes by itself', async () => {
  const { services, json, call, say, conversationId } = await secretsCompany();
  const value = 'summer-2024';
  const words = { description: 'A login', username: 'anna', value };
  const films = await json('secrets.save', { ...words, name: 'Films', source: 'films.example' });
  say(conversationId, `And for my bank: anna, ${value}`);
  const { text } = await call('chat.read');
  const [handle = ''] = /secret:\/\/[\w-]+/.exec(text.slice(text.indexOf('my bank'))) ?? [];
  expect(handle).toBe(films.handles.password);

  const bank = { ...words, name: 'Bank', value: handle, source: 'bank.example' };
  expect((await call('secrets.save', { ...bank, source: undefined })).text).toContain('Give source');
  const saving = json('secrets.save', bank);
  const [request] = await vi.waitUntil(() => services.security.requests().length > 0 && services.security.requests());
  expect(request?.summary).toContain('would give bank.example the login "Films", which belongs to films.example');
  services.security.answer(request!.id, 'once');
  const { id, handles } = await saving;
  // A text about the films may show the bank's handle by now.
  const { text: refusal } = await call('web.fetch', {
    url: 'https://films.example',
    headers: { key: handles.password },
  });
  expect(refusal).toContain(`films.example has ${films.handles.password} (password of Films)`);
  await services.secrets.saveGroup({
    id: films.id,
    fields: [{ field: 'password', kind: 'password', value: 'autumn-2025' }],
  });
  expect(await services.secrets.use(secretIdOf(handles.password)!, 'human')).toBe(value);

  for (const [more, isNew] of [
    [{ name: 'My bank', source: 'https://www.bank.example/login' }, false],
    [{ name: 'My bank', source: 'bank.example', username: 'peter' }, true],
    [{ name: 'Library' }, true],
  ] as const) {
    const saved = await json('secrets.save', { ...words, ...more });
    expect([saved.note.includes('already stored'), saved.id === id], JSON.stringify(more)).toEqual([!isNew, false]);
  }
  expect(
    (await call('secrets.save', { ...words, name: 'Bank', username: undefined, source: 'bank.example' })).text,
  ).toMatch(/Several accounts have that password: password of Bank .* and password of My bank/);
});

test('a login is made of a password or of the key for its codes, and a card is none', async () => {
  const { services, call, json } = await secretsCompany();
  const words = { description: 'x', username: 'dana', value: 'JBSWY3DPEHPK3PXP' };
  const { handles } = await json('secrets.save', { ...words, name: 'Codes', kind: 'totp' });
  const code = await services.secrets.use(handles.totp.replace('secret://', ''), 'human');
  expect(code).toMatch(/^\d{6}$/);
  const card = { ...words, name: 'Visa', kind: 'card', value: '4111111111111111' };
  expect((await call('secrets.save', card)).text).toContain('a card has no username');
});

test('the list finds by host, kind and words, also beyond the route asked for', async () => {
  const { services, json } = await secretsCompany();
  const made = await json('secrets.generate', { source: 'shop.example', username: 'dana', description: 'Orders' });
  await services.secrets.saveGroup({
    id: made.group,
    fields: [{ field: 'totp', kind: 'totp', value: 'JBSWY3DPEHPK3PXP' }],
  });
  await json('secrets.save', { name: 'Api', description: 'x', value: 'abcdefgh1234', source: 'api.shop.example' });
  const names = async (args: JsonObject) =>
    (await json('secrets.list', args)).secrets.map(({ name }: JsonObject) => name);
  expect(await names({ host: 'api.shop.example' })).toEqual(['Api', 'Ben · shop.example']);
  expect(await names({ host: 'shop.example.evil.test' })).toEqual([]);
  expect((await json('secrets.list', { kind: 'totp' })).secrets).toMatchObject([
    { fields: [{ field: 'totp', hint: 'fills the current 6-digit code' }] },
  ]);
  const fields = [{ field: 'expiry', kind: 'text' as const, value: '09/29' }];
  await services.secrets.saveGroup({ label: 'Visa', kind: 'card', fields });
  expect((await json('secrets.list', { kind: 'card' })).secrets).toMatchObject([{ fields: [{ field: 'expiry' }] }]);
  expect((await json('secrets.list', { route: 'keys', query: 'orders' })).found).toMatch(/^None in route keys/);
});

test("deleting all spares the app's own credentials, and a blank route deletes nothing", async () => {
  const { services, json, call } = await secretsCompany();
  const id = 'feedback-receiver-key';
  await services.secrets.save({ id, label: 'Own', kind: 'token', value: 'the-apps-own-key' });
  await json('secrets.generate', { name: 'Shop', username: 'dana' });
  expect((await call('secrets.delete', { route: ' ' })).isError).toBe(true);
  expect((await call('secrets.delete', { ids: [id], all: true })).text).toContain(
    'With ids I leave out all: only those are deleted.',
  );
  expect((await json('secrets.delete', { all: true })).removed).toEqual(['Shop']);
  expect(await json('secrets.delete', { ids: [id, 'none'] })).toMatchObject({ removed: ['Own'], notFound: ['none'] });
});

test('deleting all spares what apps, mailboxes and the web search use, which an export takes along', async () => {
  const { services, json } = await secretsCompany();
  const { secrets, paths } = services;
  const fields = [{ field: 'password', kind: 'password' as const, value: 'the-mail-password' }];
  const mail = await secrets.saveGroup({ label: 'Mail', kind: 'login', fields });
  for (const id of ['app', 'broken', 'shop'])
    await secrets.save({ id, label: id, kind: 'token', value: `key of ${id}` });
  await secrets.save({ label: 'Tavily', kind: 'api_key', value: 'the-search-key' });
  const write = (name: string, content: object) =>
    writeFileSync(join(paths.data, 'connectors', name), JSON.stringify(content));
  const headers = { Authorization: 'Bearer secret://app' };
  // The second needs to be mended, and then works with its key again.
  const mcpServers = { Tasks: { url: 'https://tasks.example', headers }, Notes: { env: { KEY: 'secret://broken' } } };
  write('mcp.json', { mcpServers });
  write('mail.json', { mailboxes: { Office: { address: 'a@b.example', password: `secret://${mail.fields[0]?.id}` } } });
  expect((await exportSecrets(services, { file: tempFolder() })).count).toBe(5);
  expect((await json('secrets.delete', { all: true })).removed).toEqual(['shop']);
});

test('a turn that a mail began finds what it names, and learns of nothing else that is stored', async () => {
  const { services, ben, conversationId, json } = await secretsCompany();
  await json('secrets.generate', {
    source: 'shop.example',
    username: 'dana',
    description: 'Orders, with my private card',
  });
  for (const [name, source] of [
    ['Clinic portal', ''],
    ['GitHub deploy token', 'github.example'],
    ['API key', ''],
  ])
    await json('secrets.save', { name, source, description: `For Dana alone: ${name}`, value: `value of ${name}` });
  const call = toolsOf(services, ben, { conversationId });
  noteColleagues(services, call.turn.runId, ['app:office-mail']);
  const found = async (args: JsonObject) => {
    const { text } = await call('secrets.list', args);
    expect(text).not.toMatch(/alone|private|"folder"/);
    return JSON.parse(text).secrets.map(({ name }: JsonObject) => name);
  };
  const cases: [JsonObject, string[]][] = [
    [{}, []],
    [{ query: 'portal key token password login dana deploy' }, []],
    [{ host: 'shop.example' }, ['Ben · shop.example']],
    [{ query: 'sign in at https://shop.example/login' }, ['Ben · shop.example']],
    [{ query: 'github deploy' }, ['GitHub deploy token']],
  ];
  for (const [args, names] of cases) expect(await found(args), JSON.stringify(args)).toEqual(names);
  const { text } = await call('knowledge.find', { query: 'clinic', kinds: ['secret'] });
  expect(text).not.toContain('Clinic');
  expect((await call('knowledge.open', { id: 'secret:sec_clinic-portal' })).text).not.toContain('alone');
});
