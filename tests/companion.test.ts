import { expect, test } from 'vitest';
import type { ModelRequest, WireName } from '../fakes/model-server/model-request.ts';
import { gate } from '../fakes/model-server/steps.ts';
import { companionOn, keepTea, playLooks, pointAtTea, teaPointer } from './support/play-companion.ts';
import { talkToModel } from './support/talk-to-model.ts';

async function withCompanion(wire?: WireName) {
  const company = await talkToModel(wire, { env: companionOn });
  return { ...company, ...playLooks(company.model) };
}

test('what is said in one chat is put before the agent in another, by one conversation that is booked', async () => {
  const { say, runsAre, runs, newChat, page, look, looks, others, agentId } = await withCompanion('responses');
  look(keepTea, pointAtTea);
  await say('By the way, I drink green tea only.');
  await runsAre('done');
  await say('Order drinks for my desk.', { conversationId: await newChat('Office') });
  await runsAre('done', 'done');

  const [first, second] = looks();
  expect(second?.system).toBe(first?.system);
  const newLine = second?.input.split('I answered:').at(-1);
  expect(newLine).toMatch(/Order drinks.*written: #\d+ Green tea/s);
  expect(newLine).not.toContain('By the way');
  expect(others().at(-1)?.news).toContain(teaPointer);
  expect((await runs()).at(-1)?.effort).toBe('high');
  const booked = (await page.call('spend.list')).filter(({ ref }) => ref === 'subconscious');
  expect(booked).toMatchObject([{ agentId }, { agentId }]);
});

test('a companion that is wrong, dead or slow fails no turn, and its late pointer shows one turn later', async () => {
  const { say, runsAre, look, looks, others, page } = await withCompanion();
  const late = gate();
  look(keepTea, (request) => [late, pointAtTea(request)], 'No JSON.', { status: 400 });
  await say('By the way, I drink green tea only.');
  await runsAre('done');
  await say('Order drinks for my desk.');
  await expect.poll(() => others().length, { timeout: 40_000 }).toBe(2);
  await runsAre('done', 'done');
  expect(others().at(-1)?.input).not.toContain('sencha');

  late.open();
  await expect
    .poll(async () => (await page.call('spend.list')).filter(({ ref }) => ref === 'subconscious'))
    .toHaveLength(2);
  await say('Is the order out?');
  await runsAre('done', 'done', 'done');
  expect(others().at(-1)?.news).toContain(teaPointer);
  await expect.poll(looks).toHaveLength(3);
  await say('And the biscuits?');
  await runsAre('done', 'done', 'done', 'done');
}, 90_000);

test('the agent asks its companion, a hanging command is ended, and a finished task is verified', async () => {
  const { page, agentId, reply, others } = await withCompanion();
  const taskOf = async () => await page.call('tasks.get', { id });
  reply(
    { tool: 'tools.call', args: { name: 'subconscious', args: { ask: 'Which tea?' } } },
    JSON.stringify({ tool: 'done', args: '{"answer":"Sencha."}' }),
    { tool: 'shell.exec', args: { command: 'sleep 600', timeoutSeconds: 1 } },
    JSON.stringify({ choice: 'Abort', confidence: 0.9 }),
    () => ({ tool: 'tasks.update', args: { id, status: 'done', result: 'Sencha is ordered.' } }),
    ...Array(2).fill((request: ModelRequest) =>
      request.input.includes('Done when:') && !request.tools.length ? '{"met":true}' : 'Done.',
    ),
  );
  await page.call('settings.update', { security: { mode: 'trust' } });
  const { id } = await page.call('tasks.create', { title: 'Order tea', doneWhen: 'Tea is ordered', to: agentId });
  await expect.poll(async () => (await taskOf()).result?.verification).toBe('verified');
  const results = others().flatMap((request) => request.results.map(({ text }) => text));
  expect(results[0]).toContain('Sencha.\n\n(This answer used no tool');
  expect(results[1]).toContain('The decision model chose to abort.');
});
