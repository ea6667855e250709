// Taking a task away, against the real dispatcher.
import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { settled, testTurns } from '../../../../tests/support/test-turns.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';

test('a told turn that then fails is not tried again', async () => {
  const told: string[] = [];
  const steer = async (_runId: string, text: string) => told.push(text) > 0;
  const { services, ben, mara, next, pass, attempts } = await testTurns({ engine: { steer } });
  const { id } = services.tasks.create({ title: 'Offer', assigneeId: ben, createdBy: mara });
  const turn = await next();
  services.tasks.finish(id, { status: 'dropped', summary: 'no budget' }, mara);
  await settled();
  expect(told).toEqual([expect.stringContaining('was dropped by Mara: no budget.')]);

  await turn.end({ stop: 'error' });
  await pass(hourMs);
  expect(attempts).toEqual([]);
});

test('a task that is back before its cut turn has ended goes on, and is not paused', async () => {
  const { services, ben, next } = await testTurns({ deaf: true });
  const { id } = services.tasks.create({ title: 'Offer', assigneeId: ben, createdBy: humanId });
  const turn = await next();
  await services.tasks.give(id, 'me', humanId);
  expect(turn.signal.aborted).toBe(true);
  services.tasks.undo(id, humanId);

  await turn.end({ stop: 'interrupted' });
  expect(services.tasks.require(id).status).toBe('open');
  const again = await next();
  expect(again.text).toContain('gave me "Offer"');
  await again.end('');
});

test('an agent that has a task again is not told that the work is over', async () => {
  const { services, ben, next } = await testTurns();
  const { id } = services.tasks.create({ title: 'Offer', assigneeId: ben, createdBy: humanId });
  await next();
  await services.tasks.give(id, 'me', humanId);
  await settled();
  services.tasks.undo(id, humanId);
  const { text } = await next();
  expect(text).toContain('gave me "Offer"');
  expect(text).not.toContain('stopped my last turn');
});

test('a stop counts also where the agent then hears something of its task', async () => {
  const { services, ben, next } = await testTurns();
  const { id } = services.tasks.create({ title: 'Offer', assigneeId: ben, createdBy: humanId });
  const { runId } = await next();
  await services.turns.cancelRun(runId, { by: humanId, at: services.clock.now(), kind: 'turn' });
  await settled();
  services.wakes.wake({ agentId: ben, reason: 'task', taskId: id, note: 'News', wokenBy: ownersWords });
  expect((await next()).text).toContain('A person stopped my last turn here.');
});
