import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Step } from '../../../fakes/model-server/steps.ts';
import { openPage } from '../../page/browser.ts';
import { patiently, talkToPeer } from '../engines/talk-to-peer.ts';
import { claudePeer } from './claude-peer.ts';

const until = (file: string, description: string) => ({
  tool: 'Bash',
  args: { command: `until [ -e ${file} ]; do sleep 0.1; done`, description, run_in_background: true },
});

/** The agent has started a server that runs until there is a file "served", and has answered. */
async function leftServer(...more: Step[]) {
  const company = await talkToPeer(claudePeer);
  const { model, say, runsAre, page, runtime, programs } = company;
  model.reply([until('served', 'Dev server'), ...more], 'It runs.');
  await say('Start the server');
  await runsAre('done');
  const activity = () => page.call('agents.activity');
  await expect
    .poll(activity)
    .toMatchObject([{ background: true, note: expect.stringMatching(/^Runs in the background: .*Dev server/) }]);
  return {
    ...company,
    activity,
    isRunning: (file: string) => programs().some(({ command }) => command.includes(`-e ${file}`)),
    end: (file: string) => writeFileSync(join(runtime.data, 'workspace', file), ''),
  };
}

test('what runs on holds up no later turn, and each end wakes the agent', async () => {
  const company = await leftServer(until('tested', 'Tests'));
  const { model, say, runs, runsAre, answers, activity, isRunning, end, programs, runtime } = company;
  const usage = { usage: { input: 1000, output: 10 } };
  expect(await answers()).toMatchObject([{ body: 'It runs.', state: 'final' }]);

  model.reply(['Blue.', usage]);
  await say('Which colour has it?');
  await runsAre('done', 'done');
  expect(model.requests.at(-1)?.input).toMatch(
    /Start the server.*whatever a notification says: "(?:Dev server", "Tests|Tests", "Dev server)"/s,
  );

  model.reply(['They pass.', usage]);
  end('tested');
  await runsAre('done', 'done', 'done');
  expect(model.requests.at(-1)?.input).toContain('left running in the background: Background command "Tests"');
  expect([isRunning('served'), isRunning('tested')]).toEqual([true, false]);
  expect(await activity()).toMatchObject([{ note: 'Runs in the background: Dev server' }]);

  model.reply(['It has ended.', usage]);
  end('served');
  await runsAre('done', 'done', 'done', 'done');
  expect((await answers()).map(({ body }) => body)).toEqual(['It runs.', 'Blue.', 'They pass.', 'It has ended.']);
  expect(await activity()).toEqual([]);
  await expect.poll(programs, patiently).toEqual([]);
  // Claude Code itself has asked the model nothing, and each turn is booked once.
  expect(model.requests).toHaveLength(5);
  const costs = (await runs()).slice(1).map(({ notionalUsd = 0 }) => notionalUsd);
  for (const cost of costs) expect(cost).toBeCloseTo(costs[0]!, 6);
  expect(runtime.problems()).toEqual([]);
});

test('the person stops a server that runs on, and the agent sleeps on', async () => {
  const { activity, runtime, chatId, runs, programs, model } = await leftServer();
  const page = await openPage(runtime, { route: `/chat/${chatId}` });
  await page.getByText('Runs in the background: Dev server').waitFor();
  await page.getByRole('button', { name: /^Stop what .* left running$/ }).click();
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
