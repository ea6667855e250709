import { copyFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { noteGiven } from './kept-from.ts';

const plan = 'divorce-plan.md';
const text = 'Tell the lawyer first.';

/** Mara has written the plan for the owner in their 1:1, and notes in a group. */
async function withPlan() {
  const company = await danasCompany();
  const { services, mara, ben, ann, chat } = company;
  services.clock.time = Date.now();
  const at = (name: string) => join(services.paths.workspace, name);
  const write = async (conversationId: string, path: string, content: string) => {
    const call = toolsOf(services, mara, { conversationId });
    expect((await call('files.write', { path, content })).isError).toBe(false);
    services.runs.end(call.turn.runId, { status: 'done' });
  };
  await write(openDirectChat(services, humanId, mara) ?? '', plan, text);
  await write(chat([mara, ben]), 'notes.md', 'Open notes');
  /** The same by a command. */
  const run = async (conversationId: string, command: string) => {
    const call = toolsOf(services, mara, { conversationId });
    const stop = services.bus.on('task.upserted', () => {
      for (const { id } of services.security.requests()) queueMicrotask(() => services.security.answer(id, 'once'));
    });
    expect((await call('shell.exec', { command })).isError).toBe(false);
    stop();
    services.runs.end(call.turn.runId, { status: 'done' });
  };
  /** What Ben reads in a turn for these people, and what the owner is asked on the way. */
  const read = async (people: string[], tool: string, args: object, answer: 'once' | 'place' = 'once') => {
    const call = toolsOf(services, ben);
    if (people.length > 0) noteColleagues(services, call.turn.runId, people);
    const state = { isDone: false };
    const step = call(tool, { ...args }).finally(() => {
      state.isDone = true;
    });
    await expect.poll(() => state.isDone || services.security.requests().length > 0, { interval: 5 }).toBe(true);
    const asked = services.security.requests().map((one) => {
      services.security.answer(one.id, answer);
      return JSON.stringify(one);
    });
    const result = (await step).text;
    services.runs.end(call.turn.runId, { status: 'done' });
    return { asked, result };
  };
  return { ...company, at, read, ann, run };
}

test('a colleague gets what was written for the owner in a 1:1 once the owner says so, wherever it lies by then', async () => {
  const { at, read, ann } = await withPlan();
  const plainly = { asked: [], result: expect.stringContaining(text) };
  expect(await read([], 'files.read', { path: plan })).toEqual(plainly);
  expect(await read([ann], 'files.read', { path: 'notes.md' })).toMatchObject({ asked: [] });
  for (const [tool, args] of [
    ['files.list', {}],
    ['files.search', { query: 'lawyer', content: true }],
    ['files.search', { query: 'plan' }],
  ] as const)
    expect(await read([ann], tool, args)).toEqual({
      asked: [],
      result: expect.not.stringMatching(/lawyer\W+first|divorce/),
    });

  copyFileSync(at(plan), at('copy.txt'));
  renameSync(at(plan), at('moved.md'));
  const asked = await read([ann], 'files.read', { path: 'moved.md' });
  expect(asked).toEqual({
    asked: [expect.stringMatching(/moved\.md.*written for you in a 1:1/s)],
    result: plainly.result,
  });
  expect(await read([ann], 'files.read', { path: 'copy.txt' })).toEqual(plainly);
  // The owner has gone on with it.
  writeFileSync(at(plan), `${text} Then the bank.`);
  expect((await read([ann], 'files.read', { path: plan }, 'place')).asked).toHaveLength(1);
  writeFileSync(at(plan), `${text} Then the school.`);
  expect(await read([ann], 'files.read', { path: plan })).toEqual(plainly);
});

test('such a file goes into a colleague’s chat with one question', async () => {
  const { services, read, ann, ben, at } = await withPlan();
  const room = services.chats.create({ title: 'Us', agentIds: [ben], createdBy: ann }).id;
  services.chats.setMembers(room, { add: [ann] }, 'human');
  const args = { to: room, text: 'Here', files: [at(plan)] };
  expect((await read([ann], 'chat.send', args)).asked).toEqual([expect.stringContaining(plan)]);
});

test('what a command wrote in a 1:1 asks too, and what it only read stays open', async () => {
  const { services, read, run, ann, mara } = await withPlan();
  const direct = openDirectChat(services, humanId, mara) ?? '';
  await run(direct, `echo 'For the lawyer' > 'my will.md'; cat notes.md; tar cf all.tar ${plan}`);
  expect((await read([ann], 'files.read', { path: 'my will.md' })).asked).toHaveLength(1);
  expect((await read([ann], 'files.read', { path: 'all.tar' })).asked).toHaveLength(1);
  expect((await read([ann], 'files.read', { path: 'notes.md' })).asked).toEqual([]);
});

test('a coding agent that reads a whole folder for a colleague asks once', async () => {
  const { services, ben, ann } = await withPlan();
  const look = async () => {
    const { turn } = toolsOf(services, ben);
    noteColleagues(services, turn.runId, [ann]);
    const facts = { capability: 'read', path: services.paths.workspace, runId: turn.runId, agentId: ben } as const;
    const verdict = services.security.check(facts);
    if (verdict === 'ask') noteGiven(services, { ...facts, summary: 'Search', fingerprint: 'a' });
    services.runs.end(turn.runId, { status: 'done' });
    return verdict;
  };
  expect([await look(), await look()]).toEqual(['ask', 'open']);
});
