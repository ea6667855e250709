import { expect, test } from 'vitest';
import { testCompany } from '../../../tests/support/test-company.ts';
import { refusalOf } from '../../../tests/support/test-work.ts';
import { aPart } from '../splits.test-support.ts';

const many = (count: number, more = {}) => Array.from({ length: count }, (_, index) => aPart(`P${index + 1}`, more));
const fresh = /^Part #1 starts fresh: needs says what its hardest step asks: check \(/;

test('a call that cannot be carried out says why, and stores nothing', async () => {
  const { services, ben, chat } = await testCompany();
  for (const _ of 'ab') chat([ben], { title: 'Rome' });
  const caller = { agentId: ben, runId: 'run_1', thread: 'main' };
  const create = (parts: unknown, goal: unknown = 'Trip') => services.splits.create(caller, { goal, parts });
  const [first, second] = many(2);
  const refusals: [unknown, string | RegExp, string?][] = [
    [[], 'Give 1–100 parts (got 0).'],
    [{}, 'Give 1–100 parts (got none).'],
    [many(101), 'Give 1–100 parts (got 101).'],
    [['Look'], 'Part #1 must be an object with a title and a brief.'],
    [[aPart('x'.repeat(81))], "Part #1's title is 81 characters long; at most 80."],
    [[{ title: 'A', brief: '  ' }], "Part #1's brief is empty."],
    [[aPart('A', { needs: undefined })], fresh],
    [[aPart('A', { needs: undefined, model: ' SAME ' })], fresh],
    [
      [aPart('A', { model: 'dreamt-up' })],
      /^Part #1: Unknown model .* It also takes same, cheap or strong\.$/,
      'not_found',
    ],
    [[aPart('A', { temperature: 2.5 })], 'Part #1: temperature is a number from 0 to 2.'],
    [
      [aPart('A', { worktree: true })],
      /^Part #1 asks for its own worktree, but this turn has no working folder/,
      'conflict',
    ],
    [[aPart('A', { after: [1] })], 'Part #1: the first part waits for no other – leave its after out.'],
    [[first, second, aPart('C', { after: [3] })], 'Part #3: after names earlier parts only (#1–#2).'],
    [[aPart('A', { chat: 'Rome' })], /^"Rome" fits Rome \(.+\), Rome \(.+\): name one by id\.$/],
    [
      [aPart('A', { context: 'fork', hide: [''] })],
      'Part #1: hide must be a list of item ids as context.list shows them.',
    ],
  ];
  for (const [parts, message, code = 'bad_request'] of refusals) {
    const expected = typeof message === 'string' ? message : expect.stringMatching(message);
    expect(await refusalOf(() => create(parts))).toMatchObject({ code, message: expected });
  }
  expect(services.splits.list({})).toEqual([]);

  for (const _ of 'abc') create([first]);
  expect(await refusalOf(() => create([first]))).toMatchObject({
    message: expect.stringMatching(/^3 groups of my parts/),
  });
});

test('a part may add parts to its group, until that is full', async () => {
  const { services, ben } = await testCompany();
  const caller = { agentId: ben, runId: services.runs.start({ agentId: ben, trigger: 'message' }).id, thread: 'main' };
  const group = services.splits.create(caller, { goal: 'Trip', parts: many(98), wait: true });
  const split = services.splits.turnFor(group.splits[0]!.id);
  const add = (count: number) =>
    services.splits.create({ ...caller, split }, { goal: 'More', parts: many(count, { after: [98] }) });
  expect(await refusalOf(() => add(3))).toMatchObject({
    code: 'bad_request',
    message: 'My group has 98 parts and holds 100: I add 1–2 (got 3).',
  });
  expect(add(2)).toMatchObject({ id: group.id, goal: 'Trip', parts: 100 });
  expect(await refusalOf(() => add(1))).toMatchObject({ code: 'conflict' });
});

test('what a part is asked for is stored in its plain form', async () => {
  const { services, ben, chat } = await testCompany();
  const chatId = chat([ben], { title: 'Rome' });
  const parts = [
    aPart('Fresh', { needs: 'chain', temperature: 1.234, effort: 'high', chat: 'rome' }),
    aPart('Fork', { context: 'fork', model: ' STRONG ', hide: ['m1'], after: [1, 1] }),
  ];
  const group = services.splits.create({ agentId: ben, runId: 'r', thread: 'main' }, { goal: ' Trip ', parts });
  expect(group).toMatchObject({
    goal: 'Trip',
    parts: 2,
    splits: [
      { context: 'brief', model: 'chain', temperature: 1.23, effort: 'high', worktree: false, after: [], chat: chatId },
      { context: 'fork', model: 'strong', pick: { hide: ['m1'] }, after: [1], of: 2 },
    ],
  });
});
