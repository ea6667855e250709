import { existsSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { untrustedSessionText } from '../../../runtime/engines/cli/native-sessions/native-session-seal.ts';
import type { HistoryItem } from '../../../runtime/engines/contract/session-requests.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { talkToPeer } from '../engines/talk-to-peer.ts';
import { claudeEngineRig } from './claude-engine-rig.ts';
import { claudePeer } from './claude-peer.ts';

const call = { name: 'chat.list', args: {}, callId: 'call|1', output: 'three chats' };
const items: HistoryItem[] = [
  { itemId: 'm1', kind: 'm', role: 'user', text: 'The word is quince.' },
  { itemId: 't2', kind: 't', role: 'tool', text: '', call },
];
const trace = { calls: [{ tool: 'files.read', args: { path: 'a' }, output: 'traced' }] };
const usage = { usage: { input: 1000, output: 10 } };

test.each(['path', 'project'])(
  'a session rebuilt in the %s tier goes on, takes a trace, forks and is deleted',
  async (tier) => {
    const { model, turn, engine, plain, account } = await claudeEngineRig();
    expect(await engine.probeRebuild(account, plain.cwd)).toMatchObject({ ok: true, tier: 'path' });
    const probe = { ok: true, tier };
    const session = await engine.rebuild({
      ...plain,
      items,
      tools: [],
      toolNames: ['chat.list'],
      generation: 2,
      probe,
    });
    const results = () =>
      model.requests.at(-1)?.entries.flatMap((entry) => (entry.role === 'result' ? entry.text : []));

    expect(await turn('First', { session })).toMatchObject({
      stop: 'done',
      session: { ref: session.ref, generation: 2 },
    });
    expect(await turn('Second', { session, trace })).not.toHaveProperty('traceAsText');
    expect(model.requests.at(-1)?.input).toMatch(/quince.*First.*Second/s);
    expect(results()).toEqual(['three chats', 'traced']);

    const fork = { generation: 1, ...(await engine.fork({ ...plain, parentRef: session.ref })) };
    expect((await turn('Forked', { session: fork, trace })).traceAsText).toBe('a forked session has no transcript yet');
    await turn('Forked on', { session: fork });
    expect(model.requests.at(-1)?.input).toMatch(/quince.*Forked.*Forked on/s);
    await turn('Third', { session });
    expect(model.requests.at(-1)?.input).not.toContain('Forked');

    const remove = () => engine.deleteSession!(account, session.ref);
    expect([await remove(), await remove(), await engine.managedResume(account, session.ref)]).toEqual([
      'deleted',
      'missing',
      false,
    ]);
  },
);

test("a fork into another folder has its parent's words, and none of its cost", async () => {
  const { model, turn, engine, plain } = await claudeEngineRig();
  model.respond = () => ['Yes.', usage];
  const { session, usage: parent } = await turn('The word is quince.');
  const cwd = tempFolder();
  expect((await turn('Moved', { session, cwd })).error?.details).toEqual({ rebase: true, folder: true });
  const fork = { generation: 1, ...(await engine.fork({ ...plain, cwd, parentRef: session!.ref })) };
  const first = await turn('Forked', { session: fork, cwd });
  expect([first.session, model.requests.at(-1)?.input]).toEqual([fork, expect.stringContaining('quince')]);
  expect(first.usage!.costUsd! - first.costBeforeUsd!).toBeCloseTo(parent!.costUsd!, 8);
});

test('deleted histories cannot be resumed, nor can a session of unknown origin', async () => {
  const { turn, engine, account } = await claudeEngineRig();
  expect(await engine.purgeHistories(account)).toMatchObject({ purged: false });
  const { session } = await turn('Hello');
  const purges = await Promise.allSettled([engine.purgeHistories(account), engine.purgeHistories(account)]);
  expect(purges).toMatchObject([{ value: { purged: true } }, { reason: { code: 'conflict' } }]);
  const lost = await turn('Again', { session });
  expect([lost.error?.message, lost.session]).toEqual(['Claude Code could not resume this session.', undefined]);
  const foreign = await turn('Again', { session: { ref: '/etc/any.jsonl', generation: 1 } });
  expect(foreign.error?.message).toBe(untrustedSessionText);
});

test('a conversation whose transcript is gone is rebuilt, with its calls and thoughts', async () => {
  const company = await talkToPeer(claudePeer);
  const { model, say, runsAre, runtime } = company;
  model.reply([{ reasoning: 'Look first.' }, claudePeer.callTool('chat.list', {})].flat(), 'One chat.');
  await say('The word is quince');
  await runsAre('done');
  await runtime.stop();
  rmSync(`${runtime.data}/.home/.claude/projects`, { recursive: true });

  const again = await company.restart();
  await again.say('Go on');
  await again.runsAre('done', 'done');
  const last = model.requests.at(-1)!;
  expect(last.input.match(/The word is quince/g)).toHaveLength(1);
  expect(last.entries).toContainEqual(expect.objectContaining({ role: 'call', name: 'mcp__ostrel__chat__list' }));
  expect(last.raw).toContain('"thinking":"Look first."');
  expect(existsSync(`${runtime.data}/engine-transcripts/claude`)).toBe(true);
});

test('an agent that changes its model at once goes on in its conversation, and each half is booked', async () => {
  const { model, say, runs, runsAre } = await talkToPeer(claudePeer);
  model.reply([claudePeer.callTool('model.set', { model: 'claude:claude-sonnet-5-6', now: true }), usage].flat());
  model.respond = () => ['Done.', usage];
  await say('The word is quince');
  await runsAre('interrupted', 'done');
  expect(model.requests.at(-1)).toMatchObject({ model: 'claude-sonnet-5-6', input: expect.stringContaining('quince') });
  expect((await runs()).map(({ notionalUsd = 0 }) => notionalUsd > 0)).toEqual([true, true]);
});
