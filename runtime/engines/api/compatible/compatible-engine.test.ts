import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { apiTurns } from '../api-turn.test-support.ts';

const text = (length: number) => ({ input: [{ type: 'text' as const, text: 'x'.repeat(length) }] });

test('OpenRouter’s key is proved, its efforts come from its listing, and its costs are summed', async () => {
  const reasoning = { supported_efforts: null, mandatory: true, default_effort: 'high' };
  const { server, engine, account, run } = await apiTurns('openrouter', { models: [{ id: 'fake-model', reasoning }] });
  const usage = { input: 1, output: 1, costUsd: 0.1 };
  server.reply([{ tool: 'chat.list' }, { usage }], ['Done.', { usage: { ...usage, costUsd: 0.2 } }]);
  expect((await run({ effort: 'max' })).usage?.costUsd).toBe(0.3);
  expect(server.traffic.slice(0, 3)).toMatchObject([
    { path: '/v1/key' },
    { path: '/v1/models' },
    { body: { reasoning: { effort: 'max' }, usage: { include: true } } },
  ]);
  // The listing may have changed since the effort was chosen, and it lacks names that the service takes.
  for (const model of ['fake-model:online', 'unlisted']) expect((await run({ model })).stop).toBe('done');
  expect(server.requests.slice(-2).map(({ body }) => body.reasoning)).toEqual([{ effort: 'low' }, undefined]);
  const efforts = ['low', 'medium', 'high', 'xhigh', 'max'];
  expect(await engine.listModels(account)).toMatchObject([{ efforts, defaultEffort: 'high' }]);
});

test('DeepSeek’s thinking can be switched off where its model allows it', async () => {
  const model = { id: 'deepseek-flash', effort: { supported_levels: ['low', 'medium', 'high'] } };
  const { server, engine, account, run } = await apiTurns('deepseek', { models: [model] });
  expect(await engine.listModels(account)).toMatchObject([{ efforts: ['none', 'low', 'high'] }]);
  for (const effort of ['none', 'high'] as const) await run({ model: model.id, effort });
  expect(server.requests).toMatchObject([
    { body: { thinking: { type: 'disabled' } } },
    { body: { reasoning_effort: 'high' } },
  ]);
});

test('a turn is one string unless it has media that can be sent', async () => {
  const { server, run } = await apiTurns('lmstudio', { keys: [] });
  const [small, big] = [join(tempFolder(), 'a.wav'), join(tempFolder(), 'b.wav')];
  writeFileSync(small, 'WAV');
  writeFileSync(big, Buffer.alloc(10 * 1024 * 1024 + 1));
  const audio = (path: string, mime: string) => ({ type: 'audio' as const, path, name: 'a.wav', mime, text: 'Hi' });
  const system = { stable: '', volatile: '' };
  await run({ system, input: [audio(big, 'audio/wav'), audio(small, 'audio/ogg')] });
  await run({ system, input: [audio(small, ''), { type: 'image', path: small, mime: 'image/png' }] });
  const notSent =
    '[audio: a.wav (audio/wav) – not sent: larger than 10 MB]\nHi\n\n[audio: a.wav (audio/ogg) – not sent: only WAV and MP3 can be sent]\nHi';
  const parts = [
    { type: 'input_audio', input_audio: { data: 'V0FW', format: 'wav' } },
    { type: 'text', text: 'Hi' },
    { type: 'image_url', image_url: { url: 'data:image/png;base64,V0FW' } },
  ];
  expect(server.requests.map(({ body, key }) => [key, body.messages])).toEqual(
    [notSent, parts].map((content) => [undefined, [{ role: 'user', content }]]),
  );
  const missing = await run({ input: [{ type: 'image', path: `${small}.gone`, mime: 'image/png' }] });
  expect(missing.error?.message).toBe('The model could not complete this turn.');
});

test('calls without ids get ids of their own, and a local server’s overflow inside the stream becomes advice', async () => {
  const { server, run } = await apiTurns('llamacpp');
  const call = { tool: 'chat.list', id: '' };
  server.reply(call, call, { raw: 'data: {"error":"Context size has been exceeded."}\n\n' });
  const { error } = await run();
  expect(error).toMatchObject({ message: expect.stringContaining('a larger --ctx-size'), details: { setup: true } });
  expect(server.requests.flatMap(({ results }) => results.map(({ id }) => id))).toEqual(['call_0', 'call_1']);
});

test('Ollama gets one model for each context size, made again when it is gone, and none too small', async () => {
  const model = 'llama3.1:8b';
  const { server, engine, account, run } = await apiTurns('ollama', { models: [model], contextTokens: 40_000 });
  const asked = (path: string) => server.traffic.filter((request) => request.path === path).length;
  await Promise.all([run({ model, ...text(40_000) }), run({ model, runId: 'run_2', ...text(40_000) })]);
  await run({ model, ...text(56_000) });
  const made = { 'tamsel-ctx/llama3.1-8b:32k': 32_768, 'tamsel-ctx/llama3.1-8b:40000': 40_000 };
  expect([Object.fromEntries(server.shelf.created), asked('/api/show'), asked('/api/create')]).toEqual([made, 3, 2]);
  expect(server.requests[0]?.body).toMatchObject({ model: 'tamsel-ctx/llama3.1-8b:32k', reasoning_effort: 'none' });
  expect(await engine.listModels(account)).toMatchObject([{ model }]);

  server.reply({ status: 404 }, { status: 404 });
  expect([(await run({ model, ...text(40_000) })).stop, asked('/api/create')]).toEqual(['error', 3]);
  const { error } = await run({ model, ...text(70_000) });
  expect(error).toMatchObject({
    message: expect.stringContaining('maximum context is 40000'),
    details: { setup: true },
  });
  server.intercept = ({ path }) => (path === '/api/create' ? { status: 500 } : undefined);
  expect((await run({ model })).error?.message).toMatch(/^Tamsel could not set llama3.1:8b's context to 16384 tokens/);
  server.intercept = undefined;
  expect((await run({ model })).stop).toBe('done');
});

test('two Ollama models that are called nearly alike each answer for themselves', async () => {
  const models = ['mind:7b-chat', 'mind-7b:chat'];
  const { server, run } = await apiTurns('ollama', { models });
  for (const model of [...models, ...models]) await run({ model });
  const [first, second] = ['tamsel-ctx/mind-7b-chat:16k', 'tamsel-ctx/mind-7b-chat-2:16k'];
  expect(server.requests.map(({ model }) => model)).toEqual([first, second, first, second]);
});

test('a model that Ollama says nothing about runs under its own name, and is asked about again later', async () => {
  const { server, state, run } = await apiTurns('ollama', { models: [] });
  await run();
  server.shelf.models = ['fake-model'];
  await run();
  state.now += 5 * 60_000 + 1;
  await run();
  expect(server.requests.map(({ model }) => model)).toEqual(['fake-model', 'fake-model', 'tamsel-ctx/fake-model:16k']);
});

test('a turn that is stopped while Ollama makes its model does not fail the turns that share it', async () => {
  const { server, run, stop } = await apiTurns('ollama');
  server.intercept = ({ path }) => void (path === '/api/create' && stop());
  const results = await Promise.all([run(), run({ runId: 'run_2', signal: new AbortController().signal })]);
  expect(results).toMatchObject([{ stop: 'interrupted' }, { stop: 'done' }]);
});
