import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { deferred } from '../../../../common/deferred.ts';
import { errorText } from '../../../../common/errors.ts';
import { testModelServer } from '../../../../tests/support/test-model-server.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { Services } from '../../../services.ts';
import type { NewAccount } from '../accounts-service.ts';

const key = 'sk-test-0123456789abcdef';
const stateOf = ({ accounts }: Services, id: string) => expect.poll(() => accounts.get(id)?.state);

test.each<[NewAccount, string]>([
  [{ provider: 'openai', label: 'My key', apiKey: key }, 'openai openai api_key'],
  [
    { provider: 'anthropic', label: '2 My key!', apiKey: key, baseUrl: 'https://proxy.test/v1' },
    'my-key anthropic api_key',
  ],
  [{ provider: 'compatible', apiKey: key, baseUrl: 'https://api.mistral.ai/v1/' }, 'mistral compatible api_key'],
  [
    { provider: 'compatible', label: 'Ollama', apiKey: key, baseUrl: 'https://llm.test/v1' },
    'llm-test compatible api_key',
  ],
  [{ provider: 'lmstudio', baseUrl: 'http://127.0.0.1:1/v1' }, 'lmstudio lmstudio local'],
  [{ provider: 'fal', apiKey: key, baseUrl: 'https://proxy.test' }, 'fal fal api_key'],
  [{ provider: 'nobody' }, 'Choose a supported provider.'],
  [{ provider: 'openai' }, 'Enter an API key for this connection.'],
  [{ provider: 'openai', apiKey: key, baseUrl: 'http://llm.test/v1' }, 'Use an HTTPS server URL'],
  [{ provider: 'openai', apiKey: 'secret://none' }, 'No stored value for secret://none.'],
  [{ provider: 'groq', envVar: 'OPENAI_API_KEY' }, 'This environment variable holds no key for this provider.'],
  [{ provider: 'groq', envVar: 'GROQ_API_KEY' }, 'GROQ_API_KEY is not set for Tamsel.'],
  [
    { provider: 'openai', envVar: 'OPENAI_API_KEY', baseUrl: 'https://llm.test' },
    'Use either the key from the environment',
  ],
])('adding %j', async (given, expected) => {
  const { accounts, secrets } = await testServices({}, { OPENAI_API_KEY: key });
  const outcome = await accounts.add(given).then(({ id, provider, auth }) => `${id} ${provider} ${auth}`, errorText);
  expect(outcome.slice(0, expected.length)).toBe(expected);
  expect(secrets.list()).toHaveLength(given.apiKey ? accounts.list().length : 0);
});

test('a key whose entry cannot be written does not stay behind, and a variable makes one account', async () => {
  const { accounts, secrets, settings } = await testServices({}, { OPENAI_API_KEY: ` ${key}\n` });
  vi.spyOn(settings, 'update').mockImplementation(() => {
    throw new Error('The disk is full.');
  });
  await expect(accounts.add({ provider: 'openai', apiKey: key })).rejects.toThrow('The disk is full.');
  expect(secrets.list()).toEqual([]);

  const fromEnv = { provider: 'openai', envVar: 'OPENAI_API_KEY' };
  const account = await accounts.add(fromEnv);
  expect([(await accounts.add(fromEnv)).id, await accounts.apiKey(account)]).toEqual([account.id, key]);
});

test('a server whose address is written otherwise still gets its key, and another one does not', async () => {
  const { accounts } = await testServices();
  const account = await accounts.add({ provider: 'openai', apiKey: key });
  const at = (baseUrl: string) => accounts.apiKey({ ...account, baseUrl });
  expect(await at('https://api.openai.com/v1/')).toBe(key);
  await expect(at('https://other.test/v1')).rejects.toThrow('was changed');
});

test('the accounts follow settings.json, and none goes while a part of the file is not applied', async () => {
  const services = await testServices();
  const { accounts, settings, paths } = services;
  const server = await testModelServer({ keys: [] });
  const { id } = await accounts.add({ provider: 'ollama', baseUrl: server.baseUrl });
  await stateOf(services, id).toBe('ok');
  const file = join(paths.data, 'settings.json');
  const edit = (change: (text: string) => string) => {
    writeFileSync(file, change(readFileSync(file, 'utf8')));
    settings.fromDisk();
  };

  edit((text) => text.replace('"name": "Ollama"', '"name": "Attic"'));
  expect(accounts.get(id)).toMatchObject({ label: 'Attic', state: 'ok' });
  edit((text) => text.replace(server.baseUrl, 'http://127.0.0.1:1/v1'));
  await stateOf(services, id).toBe('unreachable');

  edit(() => '{ "profile": { "language": 7 }, "providers": {} }');
  expect(accounts.get(id)).toBeDefined();
  edit((text) => text.replace('"language": 7', '"language": "en"'));
  expect(accounts.list()).toEqual([]);
});

test('the answer of a server that the account no longer has is dropped', async () => {
  const services = await testServices();
  const [slow, good] = [await testModelServer({ keys: [] }), await testModelServer({ keys: [] })];
  const { id } = await services.accounts.add({ provider: 'ollama', baseUrl: slow.baseUrl });
  await stateOf(services, id).toBe('ok');
  slow.intercept = () => ({ hang: true });
  const before = slow.traffic.length;
  const stale = services.accounts.check(id);
  await expect.poll(() => slow.traffic.length).toBeGreaterThan(before);
  services.settings.update({ providers: { [id]: { url: good.baseUrl } } });
  await stateOf(services, id).toBe('ok');
  await slow.close();
  expect(await stale).toMatchObject({ state: 'ok' });
});

test('a call that still knows the old server of an account gets no key for it, nor says anything of the new one', async () => {
  const { accounts, settings } = await testServices();
  const before = await accounts.add({ provider: 'openai', apiKey: key, baseUrl: 'https://old.test/v1' });
  accounts.markLimited(before.id, 2e12, { hold: { reason: 'key', since: 1 } });
  settings.update({ providers: { [before.id]: { url: 'https://new.test/v1' } } });
  expect(accounts.require(before.id)).not.toHaveProperty('hold');
  await expect(accounts.apiKey(before)).rejects.toThrow('changed');
  expect(await accounts.apiKey(accounts.require(before.id))).toBe(key);
});

test('a key that cannot be had for a moment is not called missing', async () => {
  const services = await testServices();
  const { baseUrl } = await testModelServer({ keys: [key] });
  const { id } = await services.accounts.add({ provider: 'openai', baseUrl, apiKey: key });
  await stateOf(services, id).toBe('ok');
  vi.spyOn(services.secrets.store, 'countUse').mockImplementation(() => {
    throw Object.assign(new Error('database is locked'), { code: 'SQLITE_BUSY' });
  });
  expect(await services.accounts.check(id)).toMatchObject({
    state: 'error',
    checkMessage: 'Another program has the data open. Close it, then try again.',
  });
});

test('an account follows its secret: deleted, back with a wrong value, mended', async () => {
  const services = await testServices();
  const { baseUrl, traffic } = await testModelServer({ keys: [key] });
  const store = (value: string) => services.secrets.save({ id: 'mine', label: 'Mine', kind: 'api_key', value });
  await store(key);
  const { id } = await services.accounts.add({ provider: 'openai', baseUrl, apiKey: 'secret://mine' });
  await stateOf(services, id).toBe('ok');

  services.secrets.remove('mine');
  expect(services.accounts.get(id)?.state).toBe('needs_login');
  await store('sk-wrong-0123456789');
  await expect.poll(() => traffic.at(-1)?.key).toBe('sk-wrong-0123456789');
  await services.accounts.check(id);
  await store(key);
  await stateOf(services, id).toBe('ok');

  await services.accounts.remove(id);
  expect([services.accounts.list(), services.secrets.list().length]).toEqual([[], 1]);
});

test('a new key is tried at once, and a late refusal of the one before says nothing of it', async () => {
  const services = await testServices();
  const server = await testModelServer({ keys: [key] });
  const store = (value: string) => services.secrets.save({ id: 'mine', label: 'Mine', kind: 'api_key', value });
  await store(key);
  const { id } = await services.accounts.add({ provider: 'openai', baseUrl: server.baseUrl, apiKey: 'secret://mine' });
  await stateOf(services, id).toBe('ok');

  const late = deferred<void>();
  const wrong = 'sk-wrong-0123456789';
  server.intercept = (request) => (request.key === wrong ? late.promise.then(() => ({ status: 401 })) : undefined);
  const tries = () => expect.poll(() => server.traffic.filter((request) => request.key === wrong).length);
  await store(wrong);
  await tries().toBe(1);
  const stale = services.accounts.check(id);
  await tries().toBe(2);
  await store(key);
  await stateOf(services, id).toBe('ok');
  late.resolve();
  await stale;
  expect(services.accounts.get(id)?.state).toBe('ok');
});

test('a media key is refused only by 401, and an undecided probe changes nothing', async () => {
  const { accounts } = await testServices();
  const server = await testModelServer();
  const { id } = await accounts.add({ provider: 'elevenlabs', baseUrl: server.baseUrl, apiKey: key });
  const states = [];
  for (const status of [500, 401, 500, 403]) {
    server.intercept = () => ({ status });
    states.push((await accounts.check(id))?.state);
  }
  expect(states.slice(1)).toEqual(['needs_login', 'needs_login', 'ok']);
  expect(server.traffic.at(-1)).toMatchObject({ path: '/v1/user', headers: { 'xi-api-key': key } });
  await server.close();
  expect((await accounts.check(id))?.state).toBe('unreachable');
});
