import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { buildCards } from '../../../common/tasks/cards/build-cards.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { testTurns } from '../../../tests/support/test-turns.ts';

const refused = { stop: 'error', error: { code: 'internal', message: 'The model broke off.' } } as const;

async function failingTask() {
  const company = await testTurns();
  const { services, next, pass, ben } = company;
  const { id } = services.tasks.create({ title: 'Sort receipts', assigneeId: ben, createdBy: humanId });
  const task = () => services.tasks.require(id);
  await (await next()).end(refused);
  return {
    ...company,
    id,
    task,
    async failForGood() {
      for (const minutes of [1, 2]) {
        await pass(minutes * minuteMs);
        await (await next()).end(refused);
      }
    },
  };
}

test('a task whose turn failed says why and when it is tried again, until one ends well', async () => {
  const { services, task, next, pass } = await failingTask();
  const [now, why] = [services.clock.now(), 'The model broke off.'];
  expect(task()).toMatchObject({ status: 'open', ledger: { failed: { why, next: now + minuteMs } } });
  await pass(minuteMs);
  await (await next()).end('Sorted the first half.');
  expect(task()).toMatchObject({ status: 'open', ledger: expect.not.objectContaining({ failed: expect.anything() }) });
});

test.each(['card', 'line'])(
  'work that is given up waits for the person, who has it tried again by its %s',
  async (by) => {
    const { services, id, task, next, answers, failForGood } = await failingTask();
    await failForGood();
    const [card] = buildCards([task()], services.clock.now());
    expect(card).toMatchObject({
      kind: 'retry',
      question: 'The model broke off.',
      context: 'Ben gave up after 3 tries.',
    });
    const [line] = answers(id);
    expect(line).toMatchObject({ state: 'failed', meta: { error: 'The model broke off.' } });

    if (by === 'card') services.tasks.answerCard({ ids: [id] }, humanId);
    else await callMethod(services, 'messages.retry', { messageId: line!.id });
    expect(task()).toMatchObject({ status: 'open' });
    await (await next()).end('Sorted.');
    expect(buildCards([task()], services.clock.now())).toEqual([]);
  },
);

test('what the agent tries once more by itself, and gets done, waits for nobody', async () => {
  const { task, next, pass, failForGood } = await failingTask();
  await failForGood();
  await pass(60 * minuteMs);
  await (await next()).end('Sorted.');
  expect(task()).toMatchObject({ status: 'open' });
});
