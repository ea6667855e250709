import { describe, expect, test } from 'vitest';
import type { OpenWorkEntry } from '../../common/records/activity.ts';
import { wireNames } from '../../fakes/model-server/model-request.ts';
import type { ModelServer } from '../../fakes/model-server/model-server.ts';
import type { Reply } from '../../fakes/model-server/steps.ts';
import { connectScriptedModel, modelOfWire } from '../support/scripted-company.ts';
import { talkToModel } from '../support/talk-to-model.ts';
import { testModelServer } from '../support/test-model-server.ts';

const env = { OSTREL_STALL_MS: '4000' };

describe.each(wireNames)('over %s', (wire) => {
  test.each<[string, Reply]>([
    ['a 429', { status: 429 }],
    ['a 503', { status: 503 }],
    ['a stream that is cut', ['Half an ans', { cut: 'reset' }]],
    ['a stream that hangs', ['Half an ans', { hang: true }]],
  ])('%s after a tool call fails over to the next account, which answers once', async (_, fault) => {
    const { runtime, model, say, answers, runs, runsAre } = await talkToModel(wire, { env });
    const spare = await testModelServer({ models: [modelOfWire[wire]] });
    await connectScriptedModel(runtime, spare, wire);
    const replies: Reply[] = [{ tool: 'files.write', args: { path: 'a.txt', content: 'A' } }, fault, 'Written.'];
    model.respond = spare.respond = () => replies.shift();
    await say('Write it down');
    await runsAre('done');

    expect(await answers()).toMatchObject([{ state: 'final', body: 'Written.' }]);
    const taken = [model, spare].find(({ requests }) => requests.length === 1)?.requests[0];
    expect(taken?.input).toContain('Write it down');
    expect(taken?.raw, 'the call of the first attempt').toContain('a.txt');
    const items = await runtime.call('runs.items', { runId: (await runs())[0]?.id });
    expect(items.filter(({ data }) => data.failover)).toMatchObject([{ data: { failover: { afterTools: true } } }]);
  });

  test('with one account, each fault is put in plain words, and the retry answers the line once', async () => {
    const { page, model, say, answers, newChat } = await talkToModel(wire);
    const faults: [Reply, RegExp][] = [
      [{ status: 500 }, /HTTP 500/],
      [{ cut: 'end' }, /did not complete/],
      [{ overflow: { held: 4096, needed: 9000 } }, /did not accept|context/],
    ];
    for (const [index, [fault, words]] of faults.entries()) {
      const conversationId = await newChat(`Fault ${index}`);
      model.respond = () => fault;
      await say(`Question ${index}`, { conversationId });
      await expect.poll(() => answers(conversationId)).toMatchObject([{ state: 'failed', body: '' }]);
      const [failed] = await answers(conversationId);
      expect(failed?.meta).toMatchObject({ error: expect.stringMatching(words), nextTry: expect.any(Number) });

      model.respond = ({ input }) => (input.includes(`Question ${index}`) ? 'Answer <idle/>' : 'Lost');
      await page.call('messages.retry', { messageId: failed?.id });
      await expect.poll(() => answers(conversationId)).toMatchObject([{ state: 'final', body: 'Answer' }]);
    }
  });

  test('half an answer stays, and Retry brings the rest', async () => {
    const { page, model, say, answers, runsAre } = await talkToModel(wire);
    model.reply(['Once upon a time', { stop: 'length' }], 'there was a fox. <idle/>');
    await say('Tell me a story');
    await runsAre('failed');
    const half = { state: 'failed', body: 'Once upon a time', meta: { error: expect.stringContaining('cut off') } };
    expect(await answers()).toMatchObject([half]);
    await page.call('messages.retry', { messageId: (await answers())[0]?.id });
    await runsAre('failed', 'done');
    expect(await answers()).toMatchObject([half, { body: 'there was a fox.' }]);
    expect(model.requests[1]?.raw).toContain('Once upon a time');
  });

  test('at the limit of its only account the work waits, and goes on when another is connected', async () => {
    const { runtime, page, model, say, lines, answers, runsAre } = await talkToModel(wire);
    model.reply({ status: 429, headers: { 'retry-after': '3600' } });
    await say('Hello');
    const open = () => page.heard<{ open: OpenWorkEntry[] }>('agent.activity').at(-1)?.open;
    await expect.poll(open).toMatchObject([{ held: { until: expect.any(Number) } }]);
    expect(await lines()).toMatchObject([{}, { meta: { error: expect.stringMatching(/usage limit.*as soon as/) } }]);

    const spare = await testModelServer({ models: [modelOfWire[wire]], respond: () => 'Hi' });
    await connectScriptedModel(runtime, spare, wire);
    await runsAre('failed', 'done');
    expect(await answers()).toMatchObject([{ body: 'Hi' }]);
    expect(model.requests).toHaveLength(1);
  });

  test('broken arguments go back to the model, and one that never stops calling is stopped', async () => {
    const { model, say, answers, runsAre } = await talkToModel(wire);
    model.reply({ tool: 'files.read', args: '{"path": "a' }, { tool: 'files.read', args: { path: 7, x: 1 } }, 'Sorry.');
    await say('Read it');
    await runsAre('done');
    expect(model.requests.slice(1).map(({ results }) => results[0]?.text)).toEqual([
      expect.stringContaining('valid JSON object'),
      expect.stringContaining('Invalid arguments for files.read'),
    ]);

    model.respond = () => ({ tool: 'files.list', args: {} });
    await say('Again');
    await runsAre('done', 'failed');
    expect(await answers()).toMatchObject([
      { body: 'Sorry.' },
      { meta: { error: expect.stringContaining('too many') } },
    ]);
  });
});

test.each<[string, (model: ModelServer) => void]>([
  ['for its models', (model) => (model.keys = ['a new one'])],
  ['only for answers', (model) => (model.respond = () => ({ status: 401 }))],
])(
  'work that waits for a new key says so, and not that the model is busy: a server that wants one %s',
  async (_, refuse) => {
    const { page, model, say } = await talkToModel();
    refuse(model);
    await say('Hello');
    const held = () => page.heard<{ open: OpenWorkEntry[] }>('agent.activity').at(-1)?.open[0]?.held;
    await expect.poll(held).toMatchObject({ cause: 'keyRefused' });
  },
);

test('work that gets on has more steps than one turn may have, and is answered once', async () => {
  const { model, say, answers, runsAre } = await talkToModel();
  let letters = 0;
  model.respond = () =>
    letters < 50
      ? { tool: 'files.write', args: { path: `${letters}.md`, content: `Letter ${letters++}` } }
      : 'Written.';
  await say('Write 50 letters');
  await runsAre('interrupted', 'done');
  expect(await answers()).toMatchObject([{ state: 'final', body: 'Written.' }]);
  expect(model.requests).toHaveLength(51);
});
