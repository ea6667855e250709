import { describe, expect, test, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { wireNames } from '../../../fakes/model-server/model-request.ts';
import { gate, type Reply } from '../../../fakes/model-server/steps.ts';
import { providerOfWire, testModelServer } from '../../../tests/support/test-model-server.ts';
import { textResult } from '../../tools/tool-result.ts';
import type { SteerHaste } from '../contract/engine.ts';
import { apiTurns } from './api-turn.test-support.ts';

const list = { tool: 'chat.list', args: { limit: 2 } };
const read = { tool: 'files.read', args: { path: 'notes/a rather long name.md' } };
const usage = (input: number, output: number) => ({ usage: { input, output } });
const interrupted = { stop: 'interrupted', error: { code: 'cancelled', message: 'The turn was stopped.' } };

describe.each(wireNames)('a turn over %s', (wire) => {
  const setUp = () => apiTurns(providerOfWire[wire]);

  test('streams, runs several calls in order and sums the usage', async () => {
    const { server, run, called, events, streamed } = await setUp();
    server.reply(
      [{ reasoning: 'Both are needed.' }, 'Let me look.', list, read, usage(100, 10)],
      [{ tool: 'chat.list' }, usage(200, 20)],
      ['Grüße 👋 – here is what I found.', usage(300, 30)],
    );
    const text = 'Let me look.\n\nGrüße 👋 – here is what I found.';
    expect(await run()).toMatchObject({ stop: 'done', text, usage: { inputTokens: 600, outputTokens: 60 } });
    expect([streamed(), streamed('reasoning')]).toEqual([text, 'Both are needed.']);
    expect(called).toEqual([
      ['chat.list', list.args],
      ['files.read', read.args],
      ['chat.list', {}],
    ]);
    expect(events.filter(({ type }) => type.startsWith('tool_')).slice(0, 2)).toEqual([
      { type: 'tool_start', callId: 'call_1_1', name: 'chat.list', args: list.args, own: false },
      { type: 'tool_end', callId: 'call_1_1', ok: true, summary: '{"limit":2}' },
    ]);
    expect(server.requests).toMatchObject([
      {
        wire,
        system: 'I am Ben.',
        tools: ['chat__list', 'files__read'],
        input: '<live>\nIt is noon.\n</live>\n\nHello',
      },
      { results: [{ text: '{"limit":2}', isError: false }, { text: JSON.stringify(read.args) }] },
      { results: [{ id: 'call_2_1' }] },
    ]);
  });

  test('takes steered lines: before the calls that wait, and after an answer that would have been the last', async () => {
    const { server, engine, run, called, streamed } = await setUp();
    const [first, second] = [gate(), gate()];
    // What the agent says to a line counts as said after it has read the line.
    const taken = vi.fn(() => streamed());
    server.reply([first, list], [second, 'Fine.'], 'And that too.');
    const result = run();
    await server.nextRequest();
    expect([await engine.steer('run_1', 'Wait!', taken), await engine.steer('run_1', ' ')]).toEqual([true, false]);
    first.open();
    const notRun = { isError: true, text: expect.stringContaining('Not run: a new message') };
    expect(await server.nextRequest()).toMatchObject({ news: 'Wait!', results: [notRun] });
    expect(taken).not.toHaveBeenCalled();
    await engine.steer('run_1', 'One more', taken);
    second.open();
    expect(await result).toMatchObject({ stop: 'done', text: 'Fine.\n\nAnd that too.' });
    expect([server.requests[2]?.news, called]).toEqual(['One more', []]);
    expect(taken.mock.results.map(({ value }) => value)).toEqual(['', 'Fine.']);
    expect(await engine.steer('run_1', 'Too late')).toBe(false);
  });

  test('runs the calls that wait when a line has time, and ends without one that nobody has to read', async () => {
    const { server, engine, run, called } = await setUp();
    const steers = (text: string, haste: SteerHaste) => engine.steer('run_1', text, undefined, haste);
    server.reply(
      () => steers('Later', 'next').then(() => list),
      () => steers('For your work', 'next').then(() => 'Fine.'),
      () => steers('By the way', 'any').then(() => 'Done.'),
    );
    expect(await run()).toMatchObject({ stop: 'done', text: 'Fine.\n\nDone.' });
    expect(server.requests.map(({ news }) => news).slice(1)).toEqual(['Later', 'For your work']);
    expect(called).toEqual([['chat.list', list.args]]);
  });

  test('leaves a steered line unconfirmed when its request fails', async () => {
    const { server, engine, run } = await setUp();
    const taken = vi.fn();
    server.reply(() => engine.steer('run_1', 'Also this', taken).then(() => 'Hm.'), { status: 500 });
    expect(await run()).toMatchObject({ stop: 'error', text: 'Hm.' });
    expect(taken).not.toHaveBeenCalled();
  });

  test.each([
    ['before its headers', []],
    ['amid its text', ['Half']],
  ])('ends by an abort, and hangs up, when the stream hangs %s', async (_, said) => {
    const { server, run, stop, streamed } = await setUp();
    server.reply([...said, { hang: true }]);
    const result = run();
    const request = await server.nextRequest();
    await expect.poll(streamed, { timeout: 20_000 }).toBe(said.join(''));
    stop();
    expect(await result).toMatchObject(interrupted);
    await request.closed;
  });

  test('starts no further call and no further request after an abort', async () => {
    const { server, run, stop } = await setUp();
    server.reply([list, read]);
    const callTool = vi.fn(async () => textResult(String(stop())));
    expect(await run({ callTool })).toMatchObject(interrupted);
    expect([callTool.mock.calls.length, server.requests.length]).toEqual([1, 1]);
  });

  const failures: [string, Reply, string, string, string][] = [
    ['401', { status: 401 }, 'error', 'unavailable', 'did not accept this API key'],
    ['402', { status: 402 }, 'limit', 'rate_limited', 'The credit of this key is used up (HTTP 402).'],
    ['429', { status: 429 }, 'limit', 'rate_limited', 'The usage limit of this account was reached.'],
    ['500', { status: 500 }, 'error', 'internal', 'The model request failed (HTTP 500).'],
    ['529', { status: 529 }, 'error', 'unavailable', 'The provider is overloaded. Retry later.'],
    ['a dropped connection', { cut: 'reset' }, 'error', 'unavailable', 'Could not reach the model.'],
    ['a cut stream', ['Half', read, { cut: 'reset' }], 'error', 'unavailable', 'The connection to the model was lost.'],
    ['a server that ends it early', ['Half', { cut: 'end' }], 'error', 'internal', 'ended it early'],
    ['an early end', [{ reasoning: 'Hm' }, { cut: 'end' }], 'error', 'internal', 'did not complete.'],
    [
      'an error in the stream',
      ['Half', { streamError: 'server' }],
      'error',
      'internal',
      'could not complete this turn',
    ],
    [
      'an answer too long',
      ['Half', { stop: 'length' }],
      'error',
      'internal',
      'The answer was cut off: it reached the most',
    ],
    ['an event that is no JSON', { raw: 'data: {\n\n' }, 'error', 'internal', 'returned an invalid response'],
    ['an endless event', [{ raw: 'x'.repeat(mebibyte + 1) }, { hang: true }], 'error', 'internal', 'is too large'],
    [
      'a context overflow',
      { overflow: { held: 4096, needed: 5000 } },
      'error',
      'bad_request',
      wire === 'chat' ? 'context is too small for this request. Fix:' : 'The model did not accept this request.',
    ],
  ];
  test.each(failures)(
    'fails by %s, and keeps what earlier steps said and cost',
    async (_, reply, stop, code, message) => {
      const { server, run, called } = await setUp();
      server.reply(['So far.', list, usage(100, 10)], reply);
      const result = await run();
      expect(result).toMatchObject({
        stop,
        text: 'So far.',
        error: { code, message: expect.stringContaining(message) },
      });
      expect(result.usage?.inputTokens).toBeGreaterThanOrEqual(100);
      expect([called.length, server.requests.length]).toEqual([1, 2]);
      await server.requests[1]?.closed;
    },
  );

  test('sends no half of an emoji that something has cut', async () => {
    const { server, run } = await setUp();
    const half = 'Cut 👋'.slice(0, -1);
    const call = { id: 'call_0', tool: 'chat.list', args: { [half]: half }, output: half };
    server.reply([half, { ...list, args: { half } }], 'Done.');
    const history = [
      { role: 'user' as const, parts: [half] },
      { role: 'assistant' as const, text: half, calls: [call] },
    ];
    const result = await run({
      history,
      input: [{ type: 'text', text: half }],
      callTool: async () => textResult(half),
    });
    expect(result).toMatchObject({ stop: 'done' });
    expect(server.requests[1]?.raw).toContain('Cut \ufffd');
  });

  test('sends broken arguments, unknown tools and failed tools back to the model', async () => {
    const { server, run } = await setUp();
    server.reply([{ ...list, args: '{"limit": ' }, { ...list, args: '[1]' }, { tool: 'nope' }, read], 'Sorry.');
    const callTool = vi.fn().mockRejectedValue(new Error('Disk gone'));
    expect(await run({ callTool })).toMatchObject({ stop: 'done', text: 'Sorry.' });
    const broken = 'Tool arguments must be a valid JSON object. Correct the arguments and try again.';
    const texts = [broken, broken, 'Unknown tool: nope', 'Disk gone'];
    expect(server.requests[1]?.results).toMatchObject(texts.map((text) => ({ text, isError: true })));
    expect(callTool).toHaveBeenCalledOnce();
  });

  test('runs a tool that is only named to the model, when it may call any', async () => {
    const { server, run, called } = await setUp();
    const tools = [{ name: 'tools.call', description: 'Calls any tool.', inputSchema: { type: 'object' as const } }];
    server.reply({ tool: 'calendar.list', args: { to: 'tomorrow' } }, 'Free.');
    await run({ tools });
    expect(called).toEqual([['calendar.list', { to: 'tomorrow' }]]);
  });

  test('never sends a 41st request, nor one that paid use forbids', async () => {
    const { server, run } = await setUp();
    server.respond = () => list;
    expect((await run()).error?.message).toBe('The model used too many tool calls in one turn.');
    expect(server.requests).toHaveLength(40);
    const beforeDispatch = () => {
      if (server.requests.length > 41) throw new OstrelError('rate_limited', 'That would be paid.');
    };
    expect(await run({ beforeDispatch })).toMatchObject({ stop: 'limit', error: { message: 'That would be paid.' } });
    expect(server.requests).toHaveLength(42);
  });

  test('lets the key follow no redirect, and shows it in no answer, error or listing', async () => {
    const { server, engine, account, state, run, streamed } = await setUp();
    const elsewhere = await testModelServer();
    server.reply({ text: `It is ${server.key}.`, pieceLength: 100 });
    expect([(await run()).text, streamed()]).toEqual(['It is [redacted].', 'It is [redacted].']);
    server.shelf.models = ['b', `x-${server.key}`, { id: 'a', display_name: 'A' }];
    expect(await engine.listModels(account)).toMatchObject([{ model: 'a', name: 'A' }, { model: 'b' }]);

    server.intercept = ({ path }) => ({ redirect: elsewhere.origin + path });
    expect([(await run()).stop, (await engine.checkAccount(account)).state]).toEqual(['error', 'error']);
    expect(elsewhere.traffic).toEqual([]);
    server.intercept = undefined;
    state.key = 'a-wrong-key';
    const said = [await run(), await engine.checkAccount(account)];
    expect(said).toMatchObject([{ stop: 'error' }, { state: 'needs_login' }]);
    expect(JSON.stringify(said)).not.toContain(state.key);
  });

  test('repeats each request at the start of the next, and all before the volatile prompt in the next turn', async () => {
    const { server, run } = await setUp();
    server.reply([{ reasoning: 'Hm.' }, 'Look.', list], read, 'Done.');
    await run({ callTool: async (_, args) => textResult(String((args.limit = 99))) });
    await run({ runId: 'run_2', system: { stable: 'I am Ben.', volatile: 'Night.' } });
    const [first = '', second = '', third = '', nextTurn] = server.requests.map(({ raw }) => raw);
    expect([second.startsWith(first.slice(0, -2)), third.startsWith(second.slice(0, -2))]).toEqual([true, true]);
    expect(server.requests[1]?.entries).toContainEqual(expect.objectContaining({ args: list.args }));
    const stable = first.slice(0, first.indexOf('It is noon.'));
    expect(nextTurn?.slice(0, stable.length)).toBe(stable);
    expect([stable.includes('I am Ben.'), stable.includes('The tool files.read.')]).toEqual([true, true]);
  });

  test('hands over earlier calls and the pictures of tools, and reads a structured answer', async () => {
    const { server, engine, run } = await setUp();
    server.reply(read, async () => `{"steered": ${await engine.steer('run_1', 'No')}}`);
    const result = await run({
      system: { stable: '', volatile: ' ' },
      input: [],
      trace: { calls: [{ tool: 'chat.list', args: { a: 1 }, output: 'None' }] },
      outputSchema: { type: 'object', description: 'The verdict' },
      callTool: async () => ({ content: [{ type: 'image', mime: 'image/png', dataBase64: 'UE5H' }] }),
      onEvent: () => JSON.parse('{'),
    });
    expect(result).toMatchObject({ stop: 'done', structured: { steered: false } });
    expect(server.requests[0]?.entries).toEqual([
      { role: 'user', text: '(continue)' },
      { role: 'call', id: 'sc_run_1_1', name: 'chat__list', args: { a: 1 } },
      { role: 'result', id: 'sc_run_1_1', text: 'None', isError: false },
    ]);
    expect(server.requests[1]?.raw).toMatch(/The verdict.*\[image image\/png\].*UE5H/);
  });
});
