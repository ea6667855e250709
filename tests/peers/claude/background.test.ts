import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { patiently, talkToPeer } from '../engines/talk-to-peer.ts';
import { claudePeer } from './claude-peer.ts';

/** The agent has started a server that runs until there is a file "go", and has answered. */
async function leftServer() {
  const company = await talkToPeer(claudePeer);
  const { model, say, runsAre, page, runtime, programs } = company;
  const command = 'until [ -e go ]; do sleep 0.1; done';
  model.reply({ tool: 'Bash', args: { command, description: 'Dev server', run_in_background: true } }, 'It runs.');
  await say('Start the server');
  await runsAre('done');
  const activity = () => page.call('agents.activity');
  await expect.poll(activity).toMatchObject([{ background: true, note: 'Runs in the background: Dev server' }]);
  return {
    ...company,
    activity,
    isRunning: () => programs().some((program) => program.command.includes('until')),
    endServer: () => writeFileSync(join(runtime.data, 'workspace', 'go'), ''),
  };
}

test('a server that runs on holds up no later turn, and its end wakes the agent', async () => {
  const { model, say, runsAre, answers, activity, isRunning, endServer, programs, runtime } = await leftServer();
  expect(await answers()).toMatchObject([{ body: 'It runs.', state: 'final' }]);

  model.reply('Blue.');
  await say('Which colour has it?');
  await runsAre('done', 'done');
  expect(model.requests.at(-1)?.input).toMatch(/Start the server.*whatever a notification says: "Dev server"/s);
  expect([isRunning(), (await activity()).length]).toEqual([true, 1]);

  model.reply('It has ended.');
  endServer();
  await runsAre('done', 'done', 'done');
  expect(model.requests.at(-1)?.input).toContain('What I had left running in the background: Background command');
  expect((await answers()).map(({ body }) => body)).toEqual(['It runs.', 'Blue.', 'It has ended.']);
  expect(await activity()).toEqual([]);
  await expect.poll(programs, patiently).toEqual([]);
  // Claude Code itself has asked the model nothing.
  expect(model.requests).toHaveLength(4);
  expect(runtime.problems()).toEqual([]);
});

test('the person stops a server that runs on, and the agent sleeps on', async () => {
  const { activity, page, chatId, runs, programs, model } = await leftServer();
  const { runId, agentId } = (await activity())[0]!;
  await page.call('runs.cancel', { runId, agentId, chatId });
  await expect.poll(programs, patiently).toEqual([]);
  expect([await activity(), (await runs()).length, model.requests.length]).toEqual([[], 1, 2]);
});

test('a server that ended with the app is told to the agent at the next start', async () => {
  const { restart, model } = await leftServer();
  model.reply('I start it again.');
  const again = await restart();
  await again.answered('I start it again.');
  expect(model.requests.at(-1)?.input).toContain('left running in the background: "Dev server"');
  expect((await again.answers()).map(({ body }) => body)).toEqual(['It runs.', 'I start it again.']);
});

test('a line after the Stop of a turn with a command in the background is answered', async () => {
  const { model, say, runsAre, answers, page, chatId } = await talkToPeer(claudePeer);
  const args = { command: 'sleep 300', run_in_background: true };
  model.reply({ tool: 'Bash', args }, ['Waiting', { hang: true }], 'Here.');
  await say('Begin');
  await expect.poll(answers, patiently).toMatchObject([{ body: 'Waiting' }]);
  await page.call('messages.stop', { conversationId: chatId });
  await runsAre('interrupted');
  await say('Are you there?');
  await runsAre('interrupted', 'done');
  expect((await answers()).map(({ body }) => body)).toEqual(['Waiting', 'Here.']);
});
