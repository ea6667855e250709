import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Reply } from '../../../fakes/model-server/steps.ts';
import { gate } from '../../../fakes/model-server/steps.ts';
import { keepWhole, textResult } from '../../../runtime/tools/tool-result.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { processesIn } from '../engines/processes-in.ts';
import { claudeEngineRig } from './claude-engine-rig.ts';
import { claudePeer } from './claude-peer.ts';

test('a stop runs no queued line, and leaves neither the program nor its background job', async () => {
  const { model, turn, engine, services } = await claudeEngineRig();
  const stop = new AbortController();
  model.reply({ tool: 'Bash', args: { command: 'sleep 300', run_in_background: true } }, ['Waiting', { hang: true }]);
  const result = turn('Begin', { signal: stop.signal });
  await model.nextRequest();
  await model.nextRequest();
  await engine.steer('run', 'And then this');
  const running = () => processesIn(services.outside.home);
  expect(running().map(({ command }) => command)).toContain('sleep 300 ');
  stop.abort();
  expect(await result).toMatchObject({ stop: 'interrupted', error: { code: 'cancelled' } });
  await expect.poll(running).toEqual([]);
  expect(model.requests).toHaveLength(2);
});

test('a turn lasts until its background job has ended, and takes a line between two calls', async () => {
  const { model, turn, engine, services, events } = await claudeEngineRig();
  const held = gate();
  const command = 'until [ -e go ]; do sleep 0.1; done';
  model.reply([held, { tool: 'Bash', args: { command, run_in_background: true } }], 'Started.', 'Finished.');
  let taken = false;
  const result = turn('Begin');
  await model.nextRequest();
  await engine.steer('run', 'Make it blue', () => (taken = true));
  held.open();
  await expect.poll(() => events.map(({ type }) => type)).toContain('usage');
  writeFileSync(join(services.paths.workspace, 'go'), '');
  expect(await result).toMatchObject({ stop: 'done', text: expect.stringMatching(/Finished\.$/) });
  expect([taken, model.requests.at(-1)?.raw.includes('Make it blue')]).toEqual([true, true]);
});

test('an answer goes on where a broken connection has cut it', async () => {
  const { model, turn, events } = await claudeEngineRig();
  const held = gate();
  model.reply(['The fare is 1,', held, { cut: 'reset' }], '900 euros.');
  const result = turn('What is the fare?');
  await expect.poll(() => events.some(({ type }) => type === 'text')).toBe(true);
  held.open();
  expect((await result).text).toBe('The fare is 1,900 euros.');
});

test('a turn that is stopped while only its background job runs has its answer', async () => {
  const { model, turn, services, events } = await claudeEngineRig();
  const stop = new AbortController();
  model.reply({ tool: 'Bash', args: { command: 'sleep 300', run_in_background: true } }, 'Started.');
  const result = turn('Begin', { signal: stop.signal });
  await expect.poll(() => events.map(({ type }) => type)).toContain('usage');
  stop.abort();
  expect(await result).toMatchObject({ stop: 'done', text: 'Started.' });
  await expect.poll(() => processesIn(services.outside.home)).toEqual([]);
});

test('the model is switched inside a turn, but not its effort', async () => {
  const { model, turn, engine, events } = await claudeEngineRig();
  const held = gate();
  const switched = () => model.requests.at(-1)?.model === 'claude-opus-5-6';
  model.reply([held, { tool: 'mcp__ostrel__chat.list' }]);
  model.respond = ({ body }) =>
    body.stream && events.some(({ type }) => type === 'model') ? 'Done.' : { tool: 'mcp__ostrel__chat.list' };
  const result = turn('Begin');
  await model.nextRequest();
  expect(await engine.setModel('run', 'claude-opus-5-6', 'high')).toBe(false);
  expect(await engine.setModel('run', 'claude-opus-5-6', 'low')).toBe(true);
  held.open();
  expect([(await result).stop, switched()]).toEqual(['done', true]);
  expect(events).toContainEqual({ type: 'model', model: 'claude-opus-5-6', effort: 'low' });
});

test('a long result and a picture reach the model whole, and later turns get the ceiling', async () => {
  const { model, turn, services } = await claudeEngineRig();
  const long = 'word '.repeat(18_000);
  const run = async () => keepWhole(textResult(long));
  services.tools.register({ ...services.tools.get('chat.list')!, name: 'test.long', run });
  const path = join(tempFolder(), 'dot.png');
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  writeFileSync(path, dot, 'base64');
  model.reply({ tool: 'mcp__ostrel__test.long' }, 'Read.');
  await turn('', { input: [{ type: 'image', path, mime: 'image/png' }] });
  expect(model.requests[1]?.results[0]?.text.length).toBeGreaterThan(long.length - 2);
  expect(model.requests[0]?.raw).toContain('"type":"image"');

  await expect.poll(() => services.supervisor.leases()).toEqual([]);
  model.reply(() =>
    processesIn(services.outside.home)
      .map(({ command }) => command)
      .join(),
  );
  expect((await turn('Again')).text).toContain('--autocompact');
});

test.each<[string, Reply, object]>([
  ['a refusal', { stop: 'refusal' }, { details: { declined: true } }],
  ['an overload', { status: 529 }, { message: 'Anthropic is overloaded or unreachable right now.' }],
  ['no credit', { status: 400, message: 'Your credit balance is too low' }, { details: { billing: true } }],
  ['another failure', { status: 400, message: 'Odd.' }, { code: 'internal' }],
])('%s ends the turn with its error', async (_, reply, error) => {
  const { model, ask } = await claudeEngineRig();
  model.respond = () => reply;
  expect(await ask('Hello')).toMatchObject({ stop: 'error', text: '', error });
});

test("a turn does not run without the runtime's tools", async () => {
  const { turn, mcp } = await claudeEngineRig();
  const result = await turn('Hello', { mcp: { url: `${mcp.url}x`, token: 'x' } });
  expect(result.error?.message).toBe('Claude Code could not reach the tools of Tamsel.');
});

test('a helper call gets a structured answer, also for a text that looks like a command', async () => {
  const { model, ask } = await claudeEngineRig();
  model.reply({ tool: 'StructuredOutput', args: { fruit: 'quince' } });
  const outputSchema = { type: 'object', properties: { fruit: { type: 'string' } }, required: ['fruit'] } as const;
  expect(await ask('/context', { outputSchema })).toMatchObject({ stop: 'done', structured: { fruit: 'quince' } });
  expect(model.requests[0]).toMatchObject({ tools: ['StructuredOutput'], news: expect.stringContaining('/context') });
});

test('a kept process answers in order, costs each turn once, and is gone after a limit', async () => {
  const { model, ask, engine, plain } = await claudeEngineRig();
  const kept = { keep: true, session: await engine.keepOpen(plain) };
  const usage = { usage: { input: 1000, output: 10 } };
  model.reply(['One.', usage], ['Two.', usage], claudePeer.limitReached());
  const [one, two] = await Promise.all([ask('First', kept), ask('Second', kept)]);
  expect([one.text, two.text, model.requests[1]?.input]).toEqual(['One.', 'Two.', expect.stringContaining('First')]);
  expect(one.usage?.costUsd).toBeGreaterThan(0);
  expect(two.usage?.costUsd).toBeCloseTo(one.usage?.costUsd ?? 0, 8);
  expect((await ask('Never', { ...kept, signal: AbortSignal.abort() })).stop).toBe('interrupted');
  expect(await ask('Third', kept)).toMatchObject({ stop: 'limit', error: { retryAfterMs: expect.any(Number) } });
  expect((await ask('Fourth', kept)).error?.code).toBe('conflict');
});
