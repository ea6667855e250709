import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { gate } from '../../fakes/model-server/steps.ts';
import { talkToModel } from '../support/talk-to-model.ts';

/** No busy machine holds a process up for so long. */
const nightMs = 20_000;

test('an answer that was cut while the PC slept is written anew, and blames nobody', async () => {
  const { runtime, model, say, answers, lines, runsAre, runs, page, accountId } = await talkToModel();
  const asleep = gate();
  model.reply(['The meeting is ', asleep, { cut: 'reset' }], 'The meeting is on Monday.');
  await say('When is the meeting?');
  await runsAre('running');
  await expect.poll(() => model.requests.length).toBe(1);
  runtime.child.kill('SIGSTOP');
  try {
    asleep.open();
    await sleep(nightMs);
  } finally {
    runtime.child.kill('SIGCONT');
  }
  await expect.poll(async () => (await runs()).map(({ status }) => status)).toEqual(['interrupted', 'done']);
  expect((await answers()).map(({ body }) => body)).toEqual(['The meeting is on Monday.']);
  expect(await lines()).toHaveLength(2);
  const account = (await page.call('accounts.list')).find(({ id }) => id === accountId);
  expect(account).toMatchObject({ state: 'ok' });
});
