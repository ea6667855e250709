import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';
import type { RuntimeProcess } from './support/runtime-process.ts';
import { tempFolder } from './support/temp-folder.ts';
import { testModelServer } from './support/test-model-server.ts';

function accountOf(runtime: RuntimeProcess, id: string, timeout = 10_000) {
  return expect.poll(async () => (await runtime.call('accounts.list')).find((account) => account.id === id), {
    timeout,
  });
}

function statusOf({ data }: RuntimeProcess) {
  return expect.poll(() => readFileSync(join(data, 'STATUS.md'), 'utf8'));
}

test('a key is refused, taken, revoked and limited, and is never seen again after its entry', async () => {
  const [server, elsewhere] = [await testModelServer(), await testModelServer({ keys: [] })];
  const runtime = await launchRuntime({ fake: false });
  const client = await runtime.connect();
  await client.subscribe('providers', 'system');
  const key = 'sk-typed-9f8e7d6c5b4a39281706';
  const connection = { provider: 'anthropic', baseUrl: server.baseUrl, apiKey: key } as const;

  await expect(runtime.call('accounts.test', connection)).rejects.toThrow(
    'The provider did not accept this API key. Add a working key in Settings › Models.',
  );
  const added = await runtime.call('accounts.add', connection);
  const { id } = added;
  const tried = () => runtime.call('accounts.try', { id });
  await accountOf(runtime, id).toMatchObject({ state: 'needs_login' });
  await statusOf(runtime).toContain('Anthropic API: no working API key');
  expect(await tried()).toMatchObject({ reason: 'signed_out', message: 'The API key was not accepted' });

  server.keys = [key];
  expect(await tried()).toMatchObject({ reason: 'paid' });
  await accountOf(runtime, id).toMatchObject({ state: 'ok', plan: 'api' });
  await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  expect(await tried()).toMatchObject({ ok: true });

  const answers = [];
  for (const refusal of [
    { redirect: `${elsewhere.baseUrl}/messages` },
    { status: 400, message: `Bad: ${key}` },
    { status: 429 },
  ]) {
    server.intercept = ({ method }) => (method === 'POST' ? refusal : undefined);
    answers.push(await tried());
    server.intercept = () => refusal;
    answers.push(await runtime.call('accounts.test', connection).catch(String));
  }
  await accountOf(runtime, id).toMatchObject({ state: 'cooling' });
  await statusOf(runtime).toMatch(/Anthropic API.* cooling until/);
  expect(elsewhere.traffic).toEqual([]);

  await runtime.stop();
  expect(client.heard('account.upserted').length).toBeGreaterThan(2);
  expect(JSON.stringify([added, answers, client.events])).not.toContain(key);
  const files = readdirSync(runtime.data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(key))).toEqual([]);
});

test('a local server that is down holds up no start, and comes back by itself', { timeout: 60_000 }, async () => {
  const stopped = await testModelServer({ keys: [] });
  const { baseUrl, origin } = stopped;
  await stopped.close();
  const first = await launchRuntime({ fake: false });
  const { id } = await first.call('accounts.add', { provider: 'ollama', baseUrl });
  await accountOf(first, id).toMatchObject({ state: 'unreachable' });
  await statusOf(first).toContain('Ollama: not running on this PC');
  await first.stop();

  const server = await testModelServer({ keys: [], port: Number(new URL(origin).port) });
  server.intercept = () => ({ hang: true });
  const runtime = await launchRuntime({ fake: false, data: first.data });
  await expect.poll(() => server.traffic.length).toBeGreaterThan(0);
  await accountOf(runtime, id).toMatchObject({ state: 'unreachable' });
  await server.close();

  await testModelServer({ keys: [], port: Number(new URL(origin).port) });
  await accountOf(runtime, id, 40_000).toMatchObject({ state: 'ok' });
});

test('a server that only the settings name is looked for at the start, and again when the person asks', async () => {
  const stopped = await testModelServer({ keys: [] });
  const { baseUrl, origin } = stopped;
  await stopped.close();
  const data = tempFolder();
  writeFileSync(join(data, 'settings.json'), JSON.stringify({ providers: { attic: { url: baseUrl } } }));
  const runtime = await launchRuntime({ fake: false, data });
  await accountOf(runtime, 'attic').toMatchObject({ state: 'unreachable' });
  await testModelServer({ keys: [], port: Number(new URL(origin).port) });
  expect(await runtime.call('accounts.check', { id: 'attic' })).toMatchObject({ state: 'ok' });
});

test('the demo has its one account', async () => {
  const runtime = await crashAndRestart(await launchRuntime());
  const accounts = await runtime.call('accounts.list');
  expect(accounts).toMatchObject([{ provider: 'compatible', label: 'Demo engine', detected: true }]);
  expect(await runtime.call('accounts.try', { id: accounts[0]?.id ?? '' })).toMatchObject({ ok: true });
});
