import { expect, test } from 'vitest';
import { humanId } from '../../../../common/ids.ts';
import { settled, testTurns } from '../../../../tests/support/test-turns.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import { resultText } from '../../../tools/tool-result.ts';
import { addProbe } from '../../../tools/tools.test-support.ts';

/** Ben works on "Order 10 chairs". `read` shows his model what it was handed. */
async function ordering(engine: Partial<Engine> = {}) {
  const handed: (() => void)[] = [];
  const steer: Engine['steer'] = async (_, __, taken) => handed.push(taken ?? (() => {})) > 0;
  const played = await testTurns({ engine: { steerConfirms: true, steer, ...engine } });
  const { services, ben, next } = played;
  services.settings.update({ security: { mode: 'secure' } });
  const ordered: unknown[] = [];
  const run = ({ count }: { count?: number }) => ordered.push(count);
  addProbe(services, { name: 'shop.look', category: 'read', needs: {}, run });
  addProbe(services, { name: 'shop.order', category: 'communicate', needs: { gate: 'message' }, run });
  const task = services.tasks.create({ title: 'Order 10 chairs', assigneeId: ben, createdBy: humanId });
  const turn = await next();
  let calls = 0;
  const call = async (name: string, count: number) =>
    resultText(await turn.callTool(name, { count }, `call_${++calls}`));
  const correct = async () => {
    services.tasks.update(task.id, { title: 'Order 4 chairs' }, humanId);
    await settled();
  };
  const read = () => {
    for (const taken of handed) taken();
  };
  return { ...played, task, turn, call, correct, ordered, read };
}

const news = /What I work on has changed.*\n.*has changed "Order 10 chairs".*Title: "Order 4 chairs"/;

test.each<[string, Partial<Engine>]>([
  ['reads it late', {}],
  ['takes nothing while it runs', { steer: undefined }],
])('a step by the former words is not taken by a model that %s', async (_, engine) => {
  const { call, correct, ordered } = await ordering(engine);
  await correct();
  expect(await call('shop.look', 10)).toMatch(news);
  await call('shop.look', 4);
  expect(ordered).toEqual([4]);
});

test('what the model has read holds up no step', async () => {
  const { call, correct, ordered, read } = await ordering();
  await correct();
  read();
  await call('shop.look', 4);
  expect(ordered).toEqual([4]);
});

test('a question by the former words ends with them', async () => {
  const { services, call, correct, ordered } = await ordering();
  const asked = call('shop.order', 10);
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  await correct();
  expect(await asked).toContain('what I work on changed');
  expect([services.security.requests(), ordered]).toEqual([[], []]);
});

test('a turn that ends before it has read the new words is followed by one that does', async () => {
  const { turn, correct, next } = await ordering();
  await correct();
  await turn.end('Ordered. <idle/>');
  expect((await next()).text).toContain('Title: "Order 4 chairs"');
});

test('others who work meanwhile hear nothing', async () => {
  const { services, ida, next, correct } = await ordering();
  services.tasks.create({ title: 'Call Ann', assigneeId: ida, createdBy: humanId });
  const other = await next();
  await correct();
  expect(services.turns.takeFirst(other.runId)).toBe('');
});

test('nor does anybody whose colleague notes how far it is', async () => {
  const { services, task, turn, ben, ida, next } = await ordering();
  const part = services.tasks.create({ title: 'Ask the shop', assigneeId: ida, parentId: task.id, createdBy: ben });
  const other = await next();
  services.tasks.update(part.id, { notes: 'Called them' }, ida);
  services.tasks.update(task.id, { notes: 'Ida asks the shop' }, ben);
  await settled();
  expect([turn, other].map(({ runId }) => services.turns.takeFirst(runId))).toEqual(['', '']);
  services.tasks.update(part.id, { notes: 'Ask for 4 of them' }, ben);
  await settled();
  expect(services.turns.takeFirst(other.runId)).toContain('Ask for 4 of them');
});

test.each([
  ['that was alone in its answer', 1],
  ['beside which it had asked for another one, which the engine holds back', 0],
])('the news come in place of a step %s', async (_, recalls) => {
  const recalled: unknown[] = [];
  const { services, turn, call, correct } = await ordering({ recall: (taken) => recalled.push(taken) > 0 });
  const calls = ['shop.look', 'shop.order'].map((name) => ({ name, args: { count: 10 } }));
  services.tools.atHand.note(turn.runId, calls.slice(recalls));
  await correct();
  expect(await call(recalls ? 'shop.order' : 'shop.look', 10)).toMatch(news);
  expect(recalled).toHaveLength(recalls);
});
