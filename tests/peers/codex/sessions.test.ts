import { appendFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { gate } from '../../../fakes/model-server/steps.ts';
import { untrustedSessionText } from '../../../runtime/engines/cli/native-sessions/native-session-seal.ts';
import type { HistoryItem } from '../../../runtime/engines/contract/session-requests.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { codexPeer } from './codex-peer.ts';
import { listChats, runCodex } from './run-codex.ts';

const usage = { usage: { input: 1000, output: 10 } };
const said = (text: string): HistoryItem => ({ itemId: 'm1', kind: 'm', role: 'user', text });
const called = (name: string, args: JsonObject, own: boolean): HistoryItem => ({
  itemId: 't1',
  kind: 't',
  role: 'tool',
  text: '',
  call: { name, args, callId: 'call_1', output: 'Earlier output.', own, managed: own },
  origin: { engine: 'codex', accountId: 'plan', model: 'gpt-6.2-sol' },
});

test('a rebuilt thread holds the recorded calls as calls, and outlasts a restart', async () => {
  const { engine, start, model, account, request, calls } = await runCodex();
  const probe = await engine.probeRebuild(account, request.cwd);
  expect(probe).toMatchObject({ ok: true, version: '0.172.0', verify: 'accepted', custom: true });
  const items = [said('Quince.'), called('chat.list', {}, false), called('exec', { source: 'text(1)' }, true)];
  const session = await engine.rebuild({ ...request, items, toolNames: ['chat.list'], generation: 3, probe });
  expect(model.requests).toEqual([]);
  await engine.dispose();

  model.reply(listChats, 'Done.');
  expect(await start().say('Go on', { session })).toMatchObject({ text: 'Done.', session: { generation: 3 } });
  const { input, entries } = model.requests[0]!;
  expect(input).toContain('Quince.');
  expect(entries.filter(({ role }) => role === 'call')).toMatchObject([{ name: 'chat__list' }, { args: 'text(1)' }]);
  expect(calls).toEqual(['chat.list']);
});

test('a revert takes a turn back, and the file that Codex then writes is the one that is sealed', async () => {
  const { engine, say, start, model, account, request, events } = await runCodex();
  const { session } = await say('Apple');
  const beforeTurn = (await say('Pear', { session })).session!.turn!;
  const { ref } = session!;
  const rebuild = { ...request, items: [said('Plum')], toolNames: [], generation: 2, probe: { ok: true } };
  await expect(engine.rebuild({ ...rebuild, revert: { ref, beforeTurn: 'none' } })).rejects.toThrow('turn not found');
  expect(await engine.rebuild({ ...rebuild, revert: { ref, beforeTurn } })).toEqual({ ref, generation: 2, items: 1 });
  model.reply(codexPeer.limitReached(), listChats, 'Done.');
  expect((await say('Wait', { session })).usage?.inputTokens).toBe(0);
  await say('Fig', { session });
  expect(model.requests.at(-1)?.input.match(/Apple|Pear|Plum|Fig/g)).toEqual(['Apple', 'Plum', 'Fig']);
  expect(events).toContainEqual(expect.objectContaining({ type: 'tool_end', summary: 'One chat.' }));
  await engine.dispose();

  const again = start().engine;
  expect(await again.managedResume(account, ref)).toBe(true);
  const files = readdirSync(account.home!, { recursive: true, encoding: 'utf8' });
  appendFileSync(join(account.home!, files.find((name) => name.includes(`${ref}_`))!), '{}\n');
  expect(await again.managedResume(account, ref)).toBe(false);
});

test('a stop that comes as the turn starts does not end the next one', async () => {
  const { say } = await runCodex();
  const { session } = await say('Apple');
  const stop = new AbortController();
  // The request to start the turn goes out right after this.
  const beforeDispatch = () => queueMicrotask(() => stop.abort());
  expect(await say('Pear', { session, signal: stop.signal, beforeDispatch })).toMatchObject({ stop: 'interrupted' });
  expect(await say('Fig', { session })).toMatchObject({ stop: 'done', text: expect.stringContaining('Fig') });
});

test('a fork starts from a turn of its parent, and only its own tokens are booked to it', async () => {
  const { engine, say, model, account, request } = await runCodex();
  model.respond = () => ['Done.', usage];
  const { session } = await say('Apple');
  await say('Pear', { session });
  const fork = await engine.fork({ ...request, parentRef: session!.ref, lastTurn: session!.turn });
  model.reply([listChats, usage]);
  expect((await say('Fig', { session: fork })).usage).toMatchObject({ inputTokens: 2000, outputTokens: 20 });
  const { input, raw, results } = model.requests.at(-1)!;
  expect(input.match(/Apple|Pear|Fig/g)).toEqual(['Apple', 'Fig']);
  expect(raw).toContain('Be brief.');
  expect(results[0]?.text).toContain('One chat.');

  // Codex repeats its last report when the provider refuses.
  model.reply(codexPeer.limitReached());
  expect(await say('Plum', { session })).toMatchObject({ stop: 'limit', usage: { inputTokens: 0 } });

  for (const { ref } of [fork, session!]) expect(await engine.deleteSession(account, ref)).toBe('deleted');
  expect(await engine.deleteSession(account, fork.ref)).toBe('missing');
});

test('a thread that the engine did not make, or that works in another folder, does not go on', async () => {
  const { engine, say, account } = await runCodex();
  const foreign = await say('Hello', { session: { ref: 'foreign', generation: 1 } });
  expect(foreign.error).toMatchObject({ message: untrustedSessionText, details: { rebase: true } });
  expect(engine.warm(account)).toBe(false);

  const { session } = await say('Hello');
  expect((await say('Hello', { session, cwd: tempFolder() })).error?.details).toEqual({ rebase: true, folder: true });
});

test('a new sign-in waits for the running turn, and the next turn resumes on a new process', async () => {
  const { say, model, account, services } = await runCodex();
  const pids = () => services.supervisor.leases().map(({ pid }) => pid);
  const held = gate();
  model.reply([held, 'First.']);
  const first = say('Apple');
  await model.nextRequest();
  const before = pids();
  appendFileSync(join(account.home!, 'auth.json'), '\n');
  await say('Beside it', { runId: 'other' });
  expect(pids()).toEqual(before);
  held.open();
  const { session, text } = await first;
  expect(text).toBe('First.');

  await say('Pear', { session });
  expect(model.requests.at(-1)?.input).toContain('Apple');
  expect(pids()).toHaveLength(1);
  expect(pids()).not.toEqual(before);
});
