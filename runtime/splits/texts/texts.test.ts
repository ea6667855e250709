import { expect, test } from 'vitest';
import type { SplitGroup, SplitGroupView, SplitPart } from '../../../common/records/split.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { waitsForAccount, waitsForPlace } from '../parts/part-texts.ts';
import { splitLimits } from '../split-limits.ts';
import { stepDigest } from '../step-lines.ts';
import { budgetedText } from './budgeted-text.ts';
import { openingNotes } from './opening-notes.ts';
import { journalAnswer, partAnswer } from './part-answer.ts';
import { partHead } from './part-head.ts';
import { partRunFacts } from './part-run-facts.ts';
import { resultsText, stepsText, toolResultsText } from './results-text.ts';

const group: SplitGroup = {
  id: 'sgr_1',
  agentId: 'a',
  parentRunId: 'r',
  thread: 'main',
  goal: 'Plan the trip',
  ultra: false,
  status: 'running',
  parts: 2,
  createdAt: 1,
  startedAt: 5,
};
const part = (idx: number, more: Partial<SplitPart> = {}): SplitPart => ({
  id: `spl_${idx}`,
  groupId: group.id,
  agentId: 'a',
  idx,
  of: 2,
  title: `Part ${idx}`,
  brief: 'Look it up',
  context: 'brief',
  after: [],
  worktree: false,
  status: 'done',
  attempts: 1,
  createdAt: 1,
  ...more,
});

test('what a part brings back is read from its run, whole and with the addresses in it', async () => {
  const { services, mara } = await testCompany();
  const { runs } = services;
  const [hotels, trains] = [part(1, { returns: 'three hotels' }), part(2, { after: [1], endedAt: 9 })];
  const runOf = ({ id }: SplitPart) => runs.start({ agentId: mara, trigger: 'split', splitId: id, model: 'x:m' });
  journalAnswer(services, runOf(hotels).id, 'An earlier attempt', 'internal');
  const run = runOf(hotels);
  const answer = `Write to desk@hotel.example ${'o'.repeat(50_000)}`;
  journalAnswer(services, run.id, answer, 'posted', ['m1']);
  expect(runs.items(run.id).map(({ data }) => [data.part, data.parts])).toEqual(
    Array.from({ length: 13 }, (_, index) => [index + 1, 13]),
  );
  expect(partAnswer(services, run)).toBe(answer);

  const silent = runOf(trains);
  runs.item(silent.id, { kind: 'note', name: 'To my origin', data: { text: ' Take the night train ' } });
  const whole = toolResultsText(services, group, [hotels, trains]);
  expect(whole).toContain(
    '## Plan the trip – 2 parts: 2 done (group sgr_1)\n### #1 Part 1 – done · x:m\nAsked: Look it up → back: three hotels\nWrite to',
  );
  expect(whole).toMatch(/### #2 Part 2 – done · x:m\nAsked: Look it up\nTake the night train$/);

  const digest = (_: SplitPart, room: number) => '- looked'.slice(0, room);
  const shown = { group, parts: [hotels, trains], shown: [hotels, trains] };
  const text = resultsText(services, [shown], digest);
  expect(text.length).toBeLessThanOrEqual(splitLimits.resultChars);
  expect(text).toContain('more characters – the whole result: agents.split_results {"groupId":"sgr_1","idx":1}]');
  expect(text).toContain('Take the night train');

  const [brief, results] = openingNotes(services, group, trains, [hotels, trains]);
  expect(brief).toEqual({
    at: 5,
    text: 'I have just split myself: this session starts fresh with my brief.\nMy part #2 of 2 – Part 2\nLook it up\nI bring back: a concise result my origin can merge',
  });
  const [told] = openingNotes(services, group, { ...trains, chat: '1.1.5' }, []);
  expect(told?.text).toContain('\nLook it up\nMy work is for the chat 1.1.5.\n');
  expect(results?.text).toMatch(/^Results of the parts mine builds on .*\n### #1 Part 1 – done · x:m\nWrite to/);
});

test('the steps of a part are its last calls, masked', async () => {
  const { services, mara } = await testCompany();
  const { runs } = services;
  const [working, done] = [part(1, { status: 'running' }), part(2)];
  const run = runs.start({ agentId: mara, trigger: 'split', splitId: working.id });
  for (const callId of ['a', 'b', 'c'])
    runs.item(run.id, { kind: 'tool_call', name: 'web.fetch', data: { callId, summary: `Read ${callId}` } });
  runs.item(run.id, { kind: 'tool_result', data: { callId: 'c', ok: false } });
  const view: SplitGroupView = { ...group, splits: [working, done].map((one) => ({ ...one, runs: 1 })) };
  const steps = (count: number, idx?: number) => stepsText(services, view, count, idx);
  expect(steps(2)).toBe('### #1 Part 1 – still running\n- web.fetch: Read b\n- web.fetch: Read c (failed)');
  expect(steps(0)).toMatch(/still running\n- web\.fetch: Read c \(failed\)$/);
  expect(steps(1, 2)).toBe('### #2 Part 2 – done\n(no steps yet)');
  expect(steps(1, 3)).toBe('Group sgr_1 has no part #3.');
});

test('of what a part did on the way, the newest steps that fit are told', async () => {
  const { services, mara } = await testCompany();
  const run = services.runs.start({ agentId: mara, trigger: 'split' });
  const steps = ['a', 'b', 'c'].map((letter) => letter.repeat(60));
  for (const summary of steps) services.runs.item(run.id, { kind: 'tool_call', name: 'look', data: { summary } });
  const lines = steps.map((step) => `- look: ${step}`);
  const all = lines.join('\n');
  const [two, one] = [1, 2].map((left) =>
    [`- … ${left} earlier steps (agents.split_results {steps})`, ...lines.slice(left)].join('\n'),
  );
  const digest = (text = '', less = 0) => stepDigest(services, [run], text.length - less);
  expect([digest(all), digest(all, 1), digest(two), digest(two, 1), digest(one, 1)]).toEqual([all, two, two, one, '']);
});

const run = { id: 'r', agentId: 'a', trigger: 'split', status: 'done', model: 'x:b', effort: 'high' } as const;
const note = (data: object) =>
  ({ id: '', runId: 'r', seq: 1, kind: 'note', data: { ...data }, effectStatus: 'none', createdAt: 1 }) as const;
const failover = (from: string, to: string, reason: string, steps = 0) =>
  note({ failover: { from: 'A name', to: 'B name', fromId: from, toId: to, reason, steps } });
const branch = { name: 'ot/x', stat: '1 file +1 −0' };

test.each<[string, Partial<SplitPart>, object[], string]>([
  ['failed', { status: 'failed' }, [], 'failed – no reason given'],
  [
    'no place',
    { status: 'queued', error: waitsForPlace },
    [],
    'waiting – all the parts I run at once are running; this one starts when one ends',
  ],
  ['no account', { status: 'queued', error: waitsForAccount }, [], 'waiting for an account'],
  ['not started', { status: 'queued' }, [], 'not started yet'],
  ['one model', {}, [note({})], 'done · x:b · high'],
  [
    'a limit',
    { effort: 'low' },
    [failover('x:a', 'x:b', 'limit', 3)],
    'done · x:a · low, after 3 steps x:b · high (usage limit)',
  ],
  [
    'an account',
    {},
    [note({ stalled: 600 }), failover('x:b', 'x:b', 'unavailable')],
    'done · x:b · high, then on another account (the engine stopped responding)',
  ],
  [
    'a switch',
    {},
    [note({ modelSet: 'in-turn', model: 'x:b', effort: 'max', from: 'x:a' })],
    'done · x:a, then x:b · max (switched inside its turn)',
  ],
  ['another model', { model: 'x:c' }, [note({})], 'done · x:b · high – asked x:c: No account'],
  [
    'a fork as text',
    { fork: { how: 'text' } },
    [note({ splitSeed: 'text', fellBack: ["native: the parent session exceeds the worker model's limit"] })],
    "done · x:b · high · it started from my brief and a short text of my state, not as me: my context did not fit its model's window with room to work.",
  ],
  [
    'a branch',
    { branch },
    [],
    'done\nBranch ot/x (1 file +1 −0): I merge it into my folder with agents.split_merge {"groupId":"sgr_1","idx":1,"action":"merge"}, or discard it ("action":"discard").',
  ],
  ['a merged branch', { branch: { ...branch, merged: 'merged' } }, [], 'done\nBranch ot/x (1 file +1 −0): merged.'],
  [
    'an empty branch',
    { branch: { ...branch, stat: 'no changes', merged: 'conflict' } },
    [],
    'done\nBranch ot/x: no changes – nothing to merge.',
  ],
])('the head of a part with %s', (_, more, items, words) => {
  const facts = partRunFacts(
    items as never,
    items.length > 0 ? { ...run, route: { reason: 'No account' } } : undefined,
  );
  expect(partHead(group, part(1, more), facts)).toBe(`### #1 Part 1 – ${words}`);
});

test('a text keeps its budget: long bodies share the room, and what has none at all is counted', () => {
  const piece = (length: number, name = 'p') => ({
    head: `# ${name}`,
    body: 'x'.repeat(length),
    pointer: `see ${name}`,
    digest: (room: number) => 'd'.repeat(Math.min(room, 50)),
  });
  const text = budgetedText('T', [{ parts: [piece(10), piece(5000), piece(5000)] }], 1000);
  expect(text.length).toBeLessThanOrEqual(1000);
  expect(text.match(/x+/g)?.map(({ length }) => length)).toEqual([10, expect.any(Number), expect.any(Number)]);
  expect(text.match(/more characters – see p\]/g)).toHaveLength(2);
  expect(budgetedText('T', [{ head: 'H', parts: [piece(3)] }], 100)).toBe(
    `T\nH\n# p\nxxx\nWhat it did on the way:\n${'d'.repeat(50)}`,
  );

  const many = Array.from({ length: 100 }, (_, index) => piece(500, `${index + 1}`));
  const crowded = budgetedText('T', [{ parts: many }], 2000);
  const shown = crowded.match(/^# /gm)?.length ?? 0;
  expect(crowded.length).toBeLessThanOrEqual(2000);
  expect(crowded).toMatch(new RegExp(`\n… ${100 - shown} more came back, the first of them: see ${shown + 1}$`));
});
