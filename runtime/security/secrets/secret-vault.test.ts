import { expect, onTestFinished, test, vi } from 'vitest';
import { newToken } from '../../../machine/companies/new-token.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { newPortToken } from '../../calls/audio-port/audio-port.ts';
import type { Services } from '../../services.ts';
import { ColleagueTokens } from '../../storage/devices/colleague-tokens.ts';
import { DeviceTokens } from '../../storage/devices/device-tokens.ts';
import { McpServer } from '../../tools/mcp/mcp-server.ts';
import { Yes } from '../gate/yes.ts';
import { SecretVault } from './secret-vault.ts';
import type { SecretUser } from './vault/use-secret.ts';

const value = 'hunter2-Correct!';
const setupKey = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ';
const field = (name: string, kind = 'password', more = {}) => ({ field: name, kind, value: `${name}-value`, ...more });

/** The vault that the next start would make of the same data. */
async function nextStart({ secrets }: Services, options: Partial<SecretVault['options']> = {}) {
  const vault = new SecretVault({ ...secrets.options, ...options });
  await vault.init();
  return vault;
}

test('the next start masks at once, and a value it cannot decrypt is listed and stops nothing', async () => {
  const services = await testServices();
  await services.secrets.save({ id: 'lost', label: 'A card', kind: 'card', value: '4111 1111 1111 1234' });
  await services.secrets.save({ id: 'pw', label: 'Mail', kind: 'password', value });
  await services.secrets.save({ id: 'otp', label: 'Second factor', kind: 'totp', value: setupKey });
  await services.secrets.save({ id: 'name', label: 'User', kind: 'text', value: 'ada@example.com' });
  services.db.run("UPDATE secrets SET cipher = x'00' WHERE id = 'lost'");

  const vault = await nextStart(services);
  expect(vault.redact(`${value} ${setupKey.toLowerCase()} ada@example.com`)).toBe(
    'secret://pw secret://otp ada@example.com',
  );
  expect(vault.list().map(({ hint, unreadable }) => unreadable ?? hint)).toEqual([
    true,
    undefined,
    '6 digits · 30 s',
    'ada@example.com',
  ]);
  await expect(vault.use('lost', 'human')).rejects.toThrow("The secret 'A card' cannot be read on this PC.");
  expect(services.log.problems()).toEqual(['secret unreadable on this PC']);
  const mended = await vault.save({ id: 'lost', label: 'A card', kind: 'card', value: '4111 1111 1111 5678' });
  expect([mended.unreadable, mended.hint, mended.route]).toEqual([undefined, '•••• 5678', 'payment']);
});

test('a stale cipher is replaced at start only by one that opens', async () => {
  const services = await testServices();
  await services.secrets.save({ id: 'pw', label: 'Mail', kind: 'password', value });
  const cipher = () => Buffer.from(services.secrets.store.secret('pw')?.cipher ?? []);
  const old = cipher();
  const staleCipher = (bytes: Uint8Array) => old.equals(bytes);
  const host = {
    decrypt: (bytes: Uint8Array) => services.host.decrypt(bytes),
    encrypt: async () => Buffer.from('junk'),
  };
  await nextStart(services, { staleCipher, host });
  expect(cipher()).toEqual(old);
  const vault = await nextStart(services, { staleCipher });
  expect([cipher().equals(old), await vault.use('pw', 'system')]).toEqual([false, value]);
});

test('no id, label, description, tag or hint keeps a value', async () => {
  const { secrets, db } = await testServices();
  const words = { label: `Server ${value}`, description: `It is ${btoa(value)}`, tags: [value] };
  expect(await secrets.save({ ...words, kind: 'password', value })).toMatchObject({
    id: 'sec_server',
    label: 'Server secret://sec_server',
    route: 'servers',
  });
  secrets.remove('sec_server');
  const { fields } = await secrets.saveGroup({ ...words, fields: [{ field: 'pw', kind: 'password', value }] });
  await secrets.save({ id: 'was-text', label: 'Oops', kind: 'text', value: 'hunter2-again' });
  await secrets.save({ id: 'was-text', label: 'Oops', kind: 'password', value: 'hunter2-again' });
  const rows = JSON.stringify([db.all('SELECT * FROM secrets'), db.all('SELECT * FROM secret_groups')]);
  expect(rows).not.toMatch(/hunter2|aHVudGVy/i);
  expect(fields[0]?.label).toBe(`Server secret://${fields[0]?.id} · pw`);
  expect(await secrets.save({ label: 'PIN 1', kind: 'password', value: '1' })).toMatchObject({ label: 'PIN 1' });
  expect((await secrets.save({ label: 'Code', kind: 'card', value: '123' })).hint).toBeUndefined();
});

test('two saves at once get two ids, and a use during a change leaves the new value masked', async () => {
  const { secrets, host } = await testServices();
  const save = (text: string, id?: string) => secrets.save({ id, label: 'Café Zürich', kind: 'token', value: text });
  const saved = await Promise.all([save('first value'), save('second value')]);
  expect(saved.map(({ id }) => id)).toEqual(['sec_cafe-zurich', 'sec_cafe-zurich-2']);
  vi.spyOn(host, 'decrypt').mockImplementationOnce(() =>
    save('third value', 'sec_cafe-zurich').then(() => 'first value'),
  );
  await secrets.use('sec_cafe-zurich', 'system');
  expect(secrets.redact('first value, third value')).toBe('first value, secret://sec_cafe-zurich');
});

test.each([
  [{ label: 'x'.repeat(121) }, 'at most 120 characters'],
  [{ kind: 'pin' }, 'Unknown secret kind: pin.'],
  [{ id: 'pw', kind: 'totp', value: undefined }, 'needs its value again'],
  [{ kind: 'input-sequence' }, 'made on the device'],
  [{ route: '../keys' }, 'is no route name'],
  [{ route: 'Keys_Rejected' }, 'is no route name'],
  [{ tags: [...'abcdefghijklm'] }, 'at most 12 tags'],
])('a save with %j is refused and writes nothing', async (change, why) => {
  const { secrets } = await testServices();
  const before = [await secrets.save({ id: 'pw', label: 'Mail', kind: 'password', value })];
  await expect(secrets.save({ label: 'New', kind: 'note', value: 'new value', ...change })).rejects.toThrow(why);
  expect(secrets.list()).toEqual(before);
});

test('agents get no payment data in Secure mode and never the Audio Port’s token', async () => {
  const { secrets, security } = await testServices();
  await secrets.saveGroup({ label: 'Visa', kind: 'card', fields: [field('holder', 'text', { id: 'holder' })] });
  await secrets.save({ id: 'filed', label: 'Shop', kind: 'password', route: 'payment', value });
  await secrets.save({ id: 'tamsel-audio-port', label: 'Port', kind: 'token', value });
  const current = security.current();
  const usable = async (mode: 'secure' | 'trust', by: SecretUser) => {
    vi.spyOn(security, 'current').mockReturnValue({ ...current, mode });
    const uses = await Promise.allSettled(['holder', 'filed', 'tamsel-audio-port'].map((id) => secrets.use(id, by)));
    return uses.map(({ status }) => status === 'fulfilled');
  };
  expect(await usable('secure', Yes.to('ada'))).toEqual([false, false, false]);
  expect(await usable('trust', Yes.to('ada'))).toEqual([true, true, false]);
  expect(await usable('secure', 'human')).toEqual([true, true, true]);
  expect(secrets.groups()).toMatchObject([{ uses: 2 }]);
});

test('a one-time code about to run out is waited out', async () => {
  const services = await testServices();
  await services.secrets.save({ id: 'otp', label: 'Second factor', kind: 'totp', value: setupKey });
  const sleep = vi.fn(async () => {});
  const codeAt = async (now: number) =>
    (await nextStart(services, { sleep, clock: { now: () => now } })).use('otp', 'system');
  expect([await codeAt(27_000), await codeAt(28_000), sleep.mock.calls]).toEqual(['755224', '287082', [[2000]]]);
});

test('a group is edited as a whole: renamed, a secret adopted, names swapped, a field removed', async () => {
  const { secrets } = await testServices();
  const changed: string[] = [];
  const fields = ['a', 'b', 'c'].map((name) => field(name, 'password', { id: name }));
  await secrets.saveGroup({ id: 'g', label: 'Bank', kind: 'login', fields });
  await secrets.save({ id: 'alone', label: 'Alone', kind: 'token', value, tags: ['own'] });
  secrets.observe(() => expect.unreachable());
  secrets.observe((id) => changed.push(id));
  const named = (id: string, name: string, kind = 'password') => ({ id, field: name, kind });
  const saved = await secrets.saveGroup({
    id: 'g',
    label: 'Bank 2',
    fields: [named('a', 'b'), named('b', 'a'), named('alone', 'api', 'token')],
    remove: ['c'],
  });
  expect(saved.fields.map(({ id, label, route, tags }) => [id, label, route, tags])).toEqual([
    ['a', 'Bank 2 · b', 'logins', undefined],
    ['b', 'Bank 2 · a', 'logins', undefined],
    ['alone', 'Bank 2 · api', 'logins', undefined],
  ]);
  expect([changed, secrets.redact(`c-value ${value}`)]).toEqual([
    ['g', 'a', 'b', 'alone', 'c'],
    'c-value secret://alone',
  ]);
  secrets.removeGroup('g');
  expect([secrets.list(), secrets.redact(value)]).toEqual([[], value]);
});

test.each([
  [{ kind: 'card' }, 'fixed after creation'],
  [{ remove: ['elsewhere'] }, 'Only fields of this group'],
  [{ id: 'new', label: 'New', fields: [field('x', 'password', { id: 'pw' })] }, 'belongs to another group'],
  [{ fields: [field('password', 'text')] }, 'is fixed'],
  [{ fields: [field('password'), field('password')] }, 'listed twice'],
  [{ fields: [field('x'), field('x')] }, 'Two fields are named "x".'],
  [{ fields: [field('x', 'totp', { value: '1' })] }, '"x": A 2FA setup key'],
  [{ fields: ['x', 'y'].map((name) => field(name, 'totp', { value: setupKey })) }, 'at most one 2FA'],
  [{ fields: Array.from({ length: 20 }, (_, n) => field(`f${n}`)) }, 'at most 20 fields'],
])('a change of a group is refused whole: %#', async (change, why) => {
  const { secrets } = await testServices();
  const { fields } = await secrets.saveGroup({
    id: 'g',
    label: 'Bank',
    fields: [field('password', 'password', { id: 'pw' })],
  });
  await expect(secrets.saveGroup({ id: 'g', label: 'Changed', ...change })).rejects.toThrow(why);
  expect(secrets.list()).toEqual(fields);
});

test('a generated password makes a login, and replaces one only when told to', async () => {
  const { secrets } = await testServices();
  const made = await secrets.generate({
    label: 'Shop',
    site: 'https://my.shop.example/x',
    username: ' ada ',
    length: 8,
  });
  expect(made).toMatchObject({
    field: 'password',
    source: 'my.shop.example',
    tags: ['for the web at my.shop.example'],
  });
  const first = await secrets.use(made.id, 'system');
  expect(first).toMatch(/^(?=.*[A-Z])(?=.*[a-z])(?=.*\d)(?=.*[\W_])[^IOl01]{12}$/);
  const { print, logins } = await secrets.loginPrints();
  expect(logins).toMatchObject([{ username: print('ada'), password: print(first) }]);

  const again = { label: 'Shop', groupId: made.group?.id, symbols: false };
  await expect(secrets.generate(again)).rejects.toMatchObject({ code: 'conflict' });
  await secrets.generate({ ...again, replace: true });
  const second = await secrets.use(made.id, 'system');
  expect(second).toMatch(/^[A-Za-z2-9]{20}$/);
  expect([await secrets.holding(first), await secrets.holding(second)]).toEqual([[], [made.id]]);
});

test('whatever opens a company reaches no model of any company on the PC', async () => {
  const services = await testServices();
  const { db, clock, secrets } = services;
  const other = await testServices();
  const device = new DeviceTokens(db, clock);
  const person = new ColleagueTokens(db, clock);
  const lease = new McpServer(services, { baseUrl: () => '', version: '' }).lease({ id: 'ag_1' } as never, []);
  onTestFinished(() => lease.release());
  const tokens = [
    newToken('runtime'),
    device.issueDevice('phone'),
    person.issue('noor', 'Laptop').token,
    await newPortToken(services),
    lease.token,
  ];
  const older = 'a'.repeat(43);
  db.run("INSERT INTO tokens (id, kind, hash, scope, created_at) VALUES ('old', 'device', ?, '[]', 0)", [
    sha256Hex(older),
  ]);
  for (const [vault, token] of [...tokens.map((token) => [other.secrets, token] as const), [secrets, older] as const]) {
    const address = `http://127.0.0.1:4711/#token=${token}`;
    expect(vault.redact(address)).toBe('http://127.0.0.1:4711/#token=‹secret:runtime-token›');
    expect(vault.redactUnfinished(`${address} ${newToken('runtime').slice(0, 30)}`)).toMatch(
      /=‹secret:runtime-token› $/,
    );
  }
  const digest = 'b'.repeat(43);
  expect(secrets.redact(digest)).toBe(digest);
});
