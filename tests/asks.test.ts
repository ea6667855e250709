import { expect, test } from 'vitest';
import { sandboxPolicy } from '../common/content-policy.ts';
import type { TaskView } from '../common/records/task.ts';
import { colour, reason } from './support/asking-company.ts';
import { colleagueToken } from './support/colleague.ts';
import { ask } from './support/http-client.ts';
import type { RpcClient } from './support/rpc-client.ts';
import { crashAndRestart } from './support/runtime.ts';
import { talk } from './turns/talk.ts';

const askMarker = (id = colour.id) => `[[ui:${JSON.stringify({ ...colour, id, why: reason })}]]`;

/** Waits for the to-do of the block with that id. */
async function todoOf(client: RpcClient, id = colour.id): Promise<TaskView> {
  const found = async () => (await client.call('todos.list')).filter(({ widget }) => widget?.id === id);
  await expect.poll(found).toHaveLength(1);
  return (await found())[0]!;
}

/** The agent has asked the owner, and its turn is over. */
async function asked() {
  const chat = await talk();
  await chat.say(askMarker());
  await chat.runsAre('done');
  return {
    ...chat,
    todo: await todoOf(chat.page),
    answerLines: async () => (await chat.lines()).filter(({ kind }) => kind === 'answer'),
    /** The fake engine echoes what woke it. */
    async heardByAgent() {
      await chat.runsAre('done', 'done');
      return (await chat.answers()).at(-1)?.body;
    },
  };
}

test('an ask becomes a to-do; its answer is stored once, closes it and reaches the agent', async () => {
  const { runtime, page, todo, agentId, answerLines, heardByAgent } = await asked();
  expect(todo).toMatchObject({ title: colour.question, notes: expect.stringContaining(reason), createdBy: agentId });
  const block = { messageId: todo.messageId, blockIndex: 0 };
  const answers = await Promise.allSettled([
    page.call('blocks.answer', { ...block, answer: { choice: 'b' }, clientId: 'window' }),
    page.call('tasks.finish', { id: todo.id, answer: { choice: 'r' }, clientId: 'phone' }),
  ]);
  const { summary } = (await page.call('tasks.get', { id: todo.id })).result!;
  expect(summary).toMatch(/^(Blue|Red)$/);
  const refusal = { reason: { code: 'conflict', message: `This was answered already: ${summary}` } };
  expect(answers.toSorted((a, b) => a.status.localeCompare(b.status))).toMatchObject([
    { status: 'fulfilled' },
    { status: 'rejected', ...refusal },
  ]);
  expect(await answerLines()).toMatchObject([{ body: summary, replyTo: todo.messageId }]);
  expect(await heardByAgent()).toContain(summary);
  expect(await page.call('blocks.state', block)).toEqual({ state: { answered: true, summary } });
  expect(runtime.problems()).toEqual([]);
});

test('a typed reply closes the to-do, and is the answer the agent reads', async () => {
  const { runtime, page, say, todo, answerLines, heardByAgent } = await asked();
  await say('Green, please', { replyTo: todo.messageId });
  expect(await page.call('tasks.get', { id: todo.id })).toMatchObject({
    status: 'done',
    result: { summary: 'Green, please' },
  });
  expect(await heardByAgent()).toContain('Green, please');
  expect([await answerLines(), runtime.problems()]).toEqual([[], []]);
});

test('a decline drops the to-do and tells the agent why, once', async () => {
  const { runtime, page, todo, answerLines, heardByAgent } = await asked();
  const decline = () => page.call('todos.decline', { id: todo.id, reason: 'I am colour-blind' });
  expect(await decline()).toMatchObject({ status: 'dropped', result: { summary: 'Declined: I am colour-blind' } });
  await decline();
  expect(await heardByAgent()).toContain("I can't do this: I am colour-blind");
  expect(await answerLines()).toHaveLength(1);
  expect(runtime.problems()).toEqual([]);
});

test("a member sees and answers only their own to-do; the owner's reads like a missing one", async () => {
  const { runtime, page, todo: owners, agentId, answers } = await asked();
  const { id: personId } = await page.call('people.save', { name: 'Pia', scopes: { spaces: 'all' } });
  const pia = await runtime.connect({ token: colleagueToken(runtime, personId) });
  const { id: conversationId } = await pia.call('chats.create', { title: 'Flyers', agentIds: [agentId] });
  await pia.call('messages.send', { conversationId, body: askMarker('pias') });
  const own = await todoOf(pia, 'pias');
  expect(await pia.call('tasks.list')).toMatchObject([{ id: own.id }]);
  expect(await page.call('todos.list')).not.toContainEqual(expect.objectContaining({ id: own.id }));

  for (const method of ['tasks.get', 'tasks.update', 'tasks.undo', 'tasks.give', 'tasks.finish', 'todos.decline']) {
    for (const id of [owners.id, 'tsk_missing1']) {
      const refusal = await pia.call(method, { id }).catch((error) => error.toData());
      expect(refusal).toEqual({ code: 'not_found', message: 'Task not found.', details: { taskId: id } });
    }
  }
  const ownersBlock = { messageId: owners.messageId, blockIndex: 0, answer: 'b' };
  await expect(pia.call('blocks.answer', ownersBlock)).rejects.toMatchObject({ code: 'forbidden' });

  expect(await pia.call('tasks.finish', { id: own.id, answer: { other: 'Pink' } })).toMatchObject({ status: 'done' });
  const lines = await pia.call('messages.list', { conversationId });
  expect(lines.filter(({ kind }) => kind === 'answer')).toMatchObject([{ authorId: 'human', body: 'Pink' }]);
  await expect.poll(async () => (await answers(conversationId)).at(-1)?.body).toMatch(/Pia.*Pink/s);
  expect(await page.call('tasks.get', { id: owners.id })).toMatchObject({ status: 'open' });
  expect(runtime.problems()).toEqual([]);
});

test("a mini-app is served under its policy at its signed address, until the runtime's next start", async () => {
  const { runtime, page, say, runsAre, answers } = await talk();
  await say('[[app:todo title=Quiz|<button>Go</button>]]');
  await runsAre('done');
  const block = { messageId: (await answers())[0]!.id, blockIndex: 0 };
  expect(await page.call('todos.list')).toContainEqual(
    expect.objectContaining({ title: 'Quiz', messageId: block.messageId }),
  );

  const { url } = await page.call('blocks.sandboxUrl', block);
  const frame = await ask(runtime.port, url);
  expect(frame).toMatchObject({
    status: 200,
    headers: { 'content-security-policy': sandboxPolicy, 'cache-control': 'no-store' },
  });
  expect(frame.body).toContain('<body><button>Go</button></body>');
  expect(await page.call('blocks.sandboxDoc', block)).toEqual({ html: frame.body, policy: sandboxPolicy });

  await page.call('blocks.event', { ...block, name: 'go', data: { score: 3 } });
  await runsAre('done', 'done');

  const refused = { status: 403, json: { error: { message: 'This app link is invalid or has expired.' } } };
  expect(await ask(runtime.port, url.replace('i=0', 'i=1'))).toMatchObject(refused);
  expect(await ask((await crashAndRestart(runtime)).port, url)).toMatchObject(refused);
});
