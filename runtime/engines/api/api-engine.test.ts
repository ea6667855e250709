import { expect, test } from 'vitest';
import type { Effort } from '../../../common/models/effort-levels.ts';
import { apiTurns } from './api-turn.test-support.ts';

test('an account is checked by its listing', async () => {
  const { server, engine, account, state, run } = await apiTurns('groq');
  const check = (more = {}) => engine.checkAccount({ ...account, ...more });
  expect([await check(), await check({ provider: 'vllm' })]).toMatchObject([{ plan: 'api' }, { plan: 'local' }]);
  server.shelf.models = [];
  expect(await check()).toEqual({ state: 'error', message: 'The server is reachable, but no models are available.' });
  server.intercept = () => ({ status: 429 });
  expect((await check()).state).toBe('cooling');
  server.intercept = () => ({ status: 200, body: { models: [] } });
  expect((await check()).message).toBe('The server did not return a supported model list.');
  expect(await check({ baseUrl: 'http://127.0.0.1:1/v1' })).toEqual({ state: 'unreachable' });
  const plainHttp = await run({ account: { ...account, baseUrl: 'http://models.example/v1' } });
  expect(plainHttp.error).toMatchObject({ code: 'bad_request', message: expect.stringContaining('Use an HTTPS') });

  state.key = undefined;
  const message = 'Add an API key for this connection.';
  expect([await check(), (await run()).error]).toEqual([
    { state: 'needs_login', message },
    { code: 'unavailable', message },
  ]);
  const own = { provider: 'compatible' } as const;
  const program = { provider: 'ollama', secretId: 'lost' } as const;
  expect([await check(own), await check(program), await check({ ...own, secretId: 'lost' })]).toMatchObject([
    { state: 'error' },
    { state: 'error' },
    { state: 'needs_login', message },
  ]);
});

test.each<['anthropic' | 'openai' | 'compatible', string, Effort, object]>([
  ['anthropic', 'claude-sonnet-5', 'none', { output_config: { effort: 'low' } }],
  ['anthropic', 'claude-opus-4-6', 'xhigh', { output_config: { effort: 'high' } }],
  ['anthropic', 'claude-sonnet-4-5', 'high', { temperature: 1 }],
  ['anthropic', 'claude-opus-4-20250514', 'none', { temperature: 1 }],
  ['openai', 'gpt-5-mini', 'none', { reasoning: { effort: 'low', summary: 'auto' } }],
  ['openai', 'gpt-5.1', 'none', { reasoning: { effort: 'none' }, temperature: 1.4 }],
  ['openai', 'gpt-5.1', 'max', { reasoning: { effort: 'xhigh', summary: 'auto' } }],
  ['openai', 'gpt-5', 'max', { reasoning: { effort: 'high', summary: 'auto' } }],
  ['openai', 'gpt-6-sol', 'none', { reasoning: { effort: 'none' } }],
  ['openai', 'gpt-6.1-sol', 'none', { reasoning: { effort: 'low', summary: 'auto' } }],
  ['openai', 'gpt-5-chat-latest', 'none', { temperature: 1.4 }],
  ['openai', 'gpt-4.1', 'none', { temperature: 1.4 }],
  ['openai', 'codex-mini-latest', 'none', {}],
  ['compatible', 'google/gemini-3-pro', 'none', {}],
  ['compatible', 'anthropic/claude-3.5-sonnet', 'none', { temperature: 1 }],
  ['compatible', 'anthropic/claude-3.5-sonnet', 'low', {}],
  ['compatible', 'openai/gpt-5.1', 'none', {}],
  ['compatible', 'kimi-k3', 'none', {}],
  ['compatible', 'llama3.1:8b', 'high', { temperature: 1.4 }],
])('%s sends %s with effort %s and temperature 1.4 as %j', async (provider, model, effort, fields) => {
  const { server, run } = await apiTurns(provider);
  await run({ model, effort, temperature: 1.4 });
  const { output_config, reasoning, temperature } = (await server.nextRequest()).body;
  expect({ output_config, reasoning, temperature }).toEqual(fields);
});

test.each(['anthropic', 'compatible'] as const)(
  'over %s, an answer that ran out of room amid its calls runs the whole ones and goes on',
  async (provider) => {
    const { server, run, called } = await apiTurns(provider);
    const cut = (args: string) => [{ tool: 'chat.list' }, { tool: 'files.read', args }, { stop: 'length' as const }];
    server.reply(cut('{"path": "a'), cut(''), 'Done.');
    expect(await run()).toMatchObject({ stop: 'done', text: 'Done.' });
    expect(called.map(([name]) => name)).toEqual(['chat.list', 'chat.list']);
    expect(server.requests[2]?.results).toMatchObject([{ isError: false }, { isError: true }]);
  },
);

test('over messages, a paused answer is resumed before a steered line goes in, and a refusal has its cost', async () => {
  const { server, engine, run } = await apiTurns('anthropic');
  const usage = { input: 100, cached: 60, output: 5 };
  server.reply(
    () => engine.steer('run_1', 'Hey').then(() => [{ reasoning: 'Hm.' }, '', { stop: 'pause' }, { usage }]),
    ['On.', { usage }],
    [{ stop: 'refusal' }, { usage }],
  );
  expect(await run()).toMatchObject({
    error: { code: 'forbidden', message: 'The model declined this request.' },
    usage: { inputTokens: 300, cacheReadTokens: 180, outputTokens: 15 },
  });
  const thought = { type: 'thinking', thinking: 'Hm.', signature: 'c2lnbmVk' };
  expect(server.requests[1]?.body.messages).toMatchObject([
    { role: 'user' },
    { role: 'assistant', content: [thought] },
  ]);
  expect(server.requests[2]?.news).toBe('Hey');
});

test('a steered line that is taken back in time is never sent', async () => {
  const { server, engine, run } = await apiTurns('anthropic');
  const taken: string[] = [];
  const [first, second] = ['first', 'second'].map((name) => () => void taken.push(name));
  server.reply(async () => {
    await engine.steer('run_1', 'The PIN is 1234', first);
    await engine.steer('run_1', 'Hey', second);
    expect([engine.recall(first!), engine.recall(first!)]).toEqual([true, false]);
    return 'Hm.';
  }, 'Hello.');
  await run();
  expect([server.requests[1]?.news, taken, engine.recall(second!)]).toEqual(['Hey', ['second'], false]);
});

test('over responses, only reasoning goes back with its id', async () => {
  const { server, run } = await apiTurns('openai');
  server.reply([{ reasoning: 'Hm.' }, { tool: 'chat.list' }], { streamError: 'rate_limit' });
  expect((await run()).stop).toBe('limit');
  expect(server.requests[1]?.body.input).toEqual([
    expect.objectContaining({ role: 'user' }),
    expect.objectContaining({ id: 'item_1_0', encrypted_content: 'c2VhbGVk' }),
    { type: 'function_call', call_id: 'call_1_1', name: 'chat__list', arguments: '{}' },
    { type: 'function_call_output', call_id: 'call_1_1', output: '{}' },
  ]);
});

test.each(['openai', 'compatible'] as const)('%s counts the cached tokens of all steps', async (provider) => {
  const { server, run } = await apiTurns(provider);
  const usage = { input: 100, cached: 60, output: 5 };
  server.reply([{ tool: 'chat.list' }, { usage }], ['Done.', { usage }]);
  expect((await run()).usage).toEqual({ inputTokens: 200, cachedInputTokens: 120, outputTokens: 10 });
});
