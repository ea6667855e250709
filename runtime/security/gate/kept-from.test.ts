import { copyFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';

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
  return { ...company, at, read, ann };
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
