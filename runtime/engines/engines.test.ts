import { expect, test, vi } from 'vitest';
import { anAccount } from '../models/accounts/account.test-support.ts';
import type { Engine } from './contract/engine.ts';
import type { EngineRequest } from './contract/engine-request.ts';
import { EngineRegistry } from './engine-registry.ts';
import { FakeEngine } from './fake/fake-engine.ts';

function request(text: string, more: Partial<EngineRequest> = {}): EngineRequest {
  return {
    runId: 'run',
    agentId: 'ben',
    account: anAccount({ id: 'acc', provider: 'compatible', label: 'Demo' }),
    model: 'fake-1',
    effort: 'low',
    system: { stable: 'I am Ben.', volatile: '## Current quest\nq_abc · open' },
    tools: [],
    input: [{ type: 'text', text }],
    callTool: async (_, args) => ({ content: [{ type: 'text', text: JSON.stringify(Object.values(args)) }] }),
    cwd: '.',
    onEvent: () => JSON.parse('{'),
    signal: new AbortController().signal,
    ...more,
  };
}

test.each([
  ['[c · Ben (me) · 09:00 #1] Mine\nand more\n[09:01] Ben (me): Mine too\nAsked: x', 'Echo: (no new input)'],
  ['[09:00] Ben (me): I have just split myself: fresh.\nCount\n[09:01] Ben (me): Mine', 'Echo: Count'],
  ['[c · Ben (me) · 09:00 #1] Mine\n[c · CEO · 09:01 #2] Yours\n\\[a] b', 'Echo: [c · CEO · 09:01 #2] Yours\n[a] b'],
  [
    'My context so far – my own record, as text, because this session started without it:\n\nOld\n\nWhat is new:\nNew',
    'Echo: New',
  ],
  ['[[tool:a.b {"x":{"y":"$task"}}]] [[tool:c {broken}]]', 'a.b → [{"y":"q_abc"}]\n\nc → []'],
  ['[[size:a {"x":1}]]', 'a size → {"chars":3,"items":1,"truncated":false,"error":false}'],
  ['[[prompt:Ben]][[prompt:Ida]]', 'prompt → I am Ben.\n\nprompt → (no line with "Ida")'],
  ['Hi [[ui:{"a":1}]] [[app: Game | <b>x</b> ]]', 'Echo: Hi\n\n```ui\n{"a":1}\n```\n\n```app Game\n<b>x</b>\n```'],
])('the fake engine answers %j', async (input, text) => {
  expect(await new FakeEngine().run(request(input))).toMatchObject({ stop: 'done', text });
});

test('the fake engine answers lines that will come again only once, and gives structured answers', async () => {
  const engine = new FakeEngine();
  const session = { ref: 's', generation: 1 };
  const answer = async (text: string) => (await engine.run(request(text, { session }))).text;
  await answer('[09:00] CEO: One\n(still writing…)');
  expect(await answer('[3 Feb 09:00] CEO: One\nTwo')).toBe('Echo: Two');
  expect(await answer('Two')).toBe('Echo: Two');
  const structured = await engine.run(request('[[hang:shell]] [[structured:{"n":1}]]', { outputSchema: {} }));
  expect(structured.structured).toEqual({ n: 1 });
  const listing = new FakeEngine(undefined, { OSTREL_FAKE_MODELS: 'fake-1, x, x, bad name' });
  expect(await listing.listModels()).toMatchObject([{ name: 'Fake model' }, { name: 'x', efforts: [] }]);
});

test('every text on its way into an engine is masked, and the engine is otherwise itself', async () => {
  const steer = vi.fn(async () => false);
  const inner = Object.assign(new FakeEngine(() => ({ text: '', stop: 'done' })), { steer });
  const engine = new EngineRegistry(
    { fake: () => inner },
    { masker: () => (text) => text.replaceAll('key', '***') },
  ).get('fake');
  const args: Record<string, unknown> = { a: [{ b: { c: 'key' } }], n: 1 };
  args.self = args;
  const image = { type: 'image', mime: 'image/png', dataBase64: 'key' } as const;
  await engine.run(
    request('my key', {
      system: { stable: 'key', volatile: '' },
      trace: { calls: [{ tool: 'key', args, output: 'key' }] },
      callTool: async () => ({ content: [{ type: 'text', text: 'key' }, image], structured: { deep: ['key'] } }),
    }),
  );
  const [got] = inner.turns;
  expect(got).toMatchObject({
    system: { stable: '***' },
    input: [{ text: 'my ***' }],
    trace: { calls: [{ tool: 'key', args: { a: [{ b: { c: '***' } }], n: 1, self: null }, output: '***' }] },
  });
  expect(await got!.callTool('x', {}, '1')).toEqual({
    content: [{ type: 'text', text: '***' }, image],
    structured: { deep: ['***'] },
  });
  expect([engine.tell, engine.caps, await engine.steer?.('run', 'key', undefined, 'next')]).toEqual([
    undefined,
    inner.caps,
    false,
  ]);
  expect(steer).toHaveBeenCalledWith('run', '***', undefined, 'next');
});

test('the words of an engine’s failure are masked', async () => {
  const error = { code: 'bad_request', message: 'Refused: key' } as const;
  const inner = new FakeEngine(() => ({ text: '', stop: 'error', error }));
  const engine = new EngineRegistry(
    { fake: () => inner },
    { masker: () => (text) => text.replaceAll('key', '***') },
  ).get('fake');
  expect((await engine.run(request('Hi'))).error).toEqual({ code: 'bad_request', message: 'Refused: ***' });
});

test('the registry refuses an unknown engine, and disposes of all it built whichever fails', async () => {
  const dispose = vi.fn<Engine['dispose']>().mockRejectedValueOnce(new Error('stuck'));
  const build = () => Object.assign(new FakeEngine(), { dispose });
  const engines = new EngineRegistry({ codex: build, claude: build });
  expect(() => engines.get('fake')).toThrow('This engine is not available.');
  const [codex] = engines.all();
  expect(engines.get('codex')).toBe(codex);
  await engines.dispose();
  expect(dispose).toHaveBeenCalledTimes(2);
  expect(engines.get('codex')).not.toBe(codex);
});
