import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { LiveActivity, OpenWorkEntry } from '../../common/records/activity.ts';
import type { Message } from '../../common/records/message.ts';
import type { RunItem } from '../../common/records/run.ts';
import { longTail, slowly, talk } from './talk.ts';

test('a line gets its echo, and the journal tells how', async () => {
  const { runtime, page, say, answers, runs, runsAre, agentId, chatId } = await talk();
  await say('Hello [[tool:files.list {}]]');
  await runsAre('done');
  await say('And again');
  await runsAre('done', 'done');

  const [run] = await runs();
  const [first, second, ...more] = await answers();
  expect(first).toMatchObject({ state: 'final', runId: run!.id });
  expect(first!.body).toMatch(/^Echo: \[.* #1\] Hello\n\nfiles.list → .* \(0 entries\)$/);
  expect(second!.body).toMatch(/^Echo: \[.* #3\] And again$/);
  expect(more).toEqual([]);
  expect(run).toMatchObject({
    trigger: 'message',
    conversationId: chatId,
    engine: 'fake',
    outputTokens: first!.body.length,
  });

  const items = await page.call('runs.items', { runId: run!.id });
  expect(items).toMatchObject([
    { kind: 'tool_call', name: 'files.list' },
    { kind: 'tool_result', data: { ok: true } },
    { kind: 'note', data: { answer: true, visibility: 'posted', messageIds: [first!.id] } },
  ]);
  expect(await page.call('agents.log', { id: agentId })).toMatchObject({ runs: [run, {}], items: [...items, {}] });
  const activity = page.heard<{ active: LiveActivity[] }>('agent.activity').map(({ active }) => active);
  expect(activity).toContainEqual([expect.objectContaining({ agentId, runId: run!.id, chats: [chatId] })]);
  expect(runtime.problems()).toEqual([]);
});

test('an answer appears as it is written, in one line', async () => {
  const { page, say, answers, runsAre } = await talk(slowly);
  await say(longTail);
  await runsAre('done');
  const [answer, ...more] = await answers();
  expect(more).toEqual([]);
  const drafts = page.heard<Message>('message.updated');
  expect(drafts.pop()).toEqual(answer);
  expect(drafts.length).toBeGreaterThan(2);
  for (const { id, state, body } of drafts) {
    expect({ id, state, body }).toEqual({
      id: answer!.id,
      state: 'streaming',
      body: answer!.body.slice(0, body.length),
    });
  }
});

test('blocks go to their chats while the answer streams, each once, and the words around them answer who asked', async () => {
  const { runtime, page, say, answers, runsAre, newChat, working } = await talk(slowly);
  const [one, two] = [await newChat('One'), await newChat('Two')];
  await say(`<chat to="${one}">first</chat> <chat to="${one}, ${two}" push>second</chat> ${longTail}`);
  await expect.poll(() => answers(two)).toMatchObject([{ body: 'second', priority: 'important' }]);
  expect(await working()).toHaveLength(1);
  await runsAre('done');

  expect(await answers(one)).toMatchObject([{ body: 'first' }, { body: 'second' }]);
  expect(await answers(two)).toHaveLength(1);
  expect(await answers()).toMatchObject([{ state: 'final', body: expect.stringContaining(longTail) }]);
  expect(page.heard<Message>('message.created').filter(({ state }) => state === 'final')).toHaveLength(5);
  expect(runtime.problems()).toEqual([]);
});

test('when none of the blocks reaches a chat, the words around them answer the person', async () => {
  const { say, answers } = await talk();
  await say('<chat to="9.9.9">lost</chat> Here it is');
  await expect.poll(answers).toMatchObject([{ state: 'final', body: expect.stringMatching(/Here it is/) }]);
});

test('a line sent during a turn is steered in and needs no turn of its own', async () => {
  const { page, say, answers, runsAre, calling } = await talk(slowly);
  await say(`Work ${Array.from({ length: 20 }, (_, nth) => `[[tool:step {"nth":${nth}}]]`).join('')}`);
  await calling('step');
  await say('One more thing');
  await runsAre('done');
  expect(page.heard<RunItem>('run.item').filter(({ data }) => data.steered)).toMatchObject([{ data: { lines: 1 } }]);

  await say('Thanks');
  await runsAre('done', 'done');
  const [first, second] = await answers();
  expect(first!.body).toMatch(/Work.*Echo: \[.*\] One more thing$/s);
  expect(second!.body).toMatch(/^Echo: \[[^\]]*\] Thanks$/);
});

test('an important line interrupts a hanging turn, whose call is not made again', async () => {
  const { say, answers, runs, runsAre, calling } = await talk();
  await say('Deploy [[hang:shell {}]]');
  await calling('shell');
  await say('Wait!', { priority: 'important' });
  await runsAre('interrupted', 'done');
  expect((await runs())[0]!.error).toBe('Interrupted by an important message.');
  const [answer, ...more] = await answers();
  expect(answer!.body).toMatch(/Deploy.*Wait!.*shell not started again/s);
  expect(more).toEqual([]);
});

test("the person's stop ends the work until they ask again", async () => {
  const { runtime, page, say, answers, runs, runsAre, calling, working, chatId, agentId } = await talk();
  await say('Deploy [[hang:shell {}]]');
  await calling('shell');
  await page.call('messages.stop', { conversationId: chatId });
  expect(await working()).toEqual([]);
  expect(await runs()).toMatchObject([{ status: 'interrupted', error: 'The turn was stopped.' }]);
  expect(await page.call('system.resources')).toMatchObject({ queued: 0 });

  const [stopped] = await answers();
  expect(stopped).toMatchObject({ state: 'stopped' });
  await page.call('messages.retry', { messageId: stopped!.id });
  await runsAre('interrupted', 'done');
  // The fake engine's session has the stopped line already, so its echo leaves it out.
  const lastRun = () => readFileSync(join(runtime.data, 'agents', agentId, 'last-run.md'), 'utf8');
  await expect.poll(lastRun).toMatch(/try again.*shell: started, verify before repeating.*Deploy.*## Steps/s);

  await say('[[hang:other {}]]');
  await calling('other');
  await page.call('runs.cancel', { runId: (await working())[0]!.runId });
  await runsAre('interrupted', 'done', 'interrupted');
  expect(runtime.problems()).toEqual([]);
});

test('without a model the work is held, the person is told why, and it is done once there is one', async () => {
  const { runtime, page, say, lines, runs, agentId } = await talk({ fake: false });
  await say('Anybody there?');
  await expect
    .poll(lines)
    .toMatchObject([{}, { kind: 'status', body: expect.stringContaining('No model is connected') }]);
  const open = () => page.heard<{ open: OpenWorkEntry[] }>('agent.activity').at(-1)?.open;
  await expect.poll(open).toMatchObject([{ agentId, held: { why: expect.stringContaining('No model') } }]);
  expect(await runs()).toEqual([]);
  expect(runtime.problems()).toEqual([]);

  await runtime.stop();
  const again = await talk({ data: runtime.data });
  await expect.poll(again.answers).toMatchObject([{ body: expect.stringContaining('Anybody there?') }]);
});
