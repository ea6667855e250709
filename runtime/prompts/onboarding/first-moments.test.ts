import { expect, onTestFinished, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { joinedCompany } from '../../devices/company/joined-company.ts';
import { makingCompany } from '../../media/making/making.test-support.ts';
import { createFaceTask, keepFacesMade } from '../../org/agents/face-task.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { readFirstAnswer } from '../../storage/first-answer-store.ts';
import { watchFirstAnswer } from './watch-first-answer.ts';

async function newCompany() {
  const services = await testServices();
  const manager = services.agents.ensureSeed()!;
  const conversationId = openDirectChat(services, humanId, manager.id);
  /** One turn: the lines that the Manager writes in it, and whether its last step worked. */
  const answer = (body: string | string[], chatId = conversationId, ok = true) => {
    const run = services.runs.start({ agentId: manager.id, trigger: 'message', conversationId: chatId });
    services.runs.item(run.id, { kind: 'tool_result', data: { callId: 'a', ok } });
    for (const line of [body].flat()) {
      services.chats.send({ conversationId: chatId, authorId: manager.id, body: line, runId: run.id });
    }
    services.runs.end(run.id, { status: 'done' });
  };
  const say = () => services.chats.send({ conversationId, authorId: humanId, body: 'Please do' });
  const cards = () => services.chats.messages(conversationId).filter(({ body }) => body.includes('```ui')).length;
  const finishFirstRun = () => services.settings.update({ onboarding: { completed: true, step: 'done' } });
  return { services, manager, answer, say, cards, finishFirstRun };
}

test('the cards follow the first errand that went well and left no question, and no other', async () => {
  const { services, manager, answer, say, cards, finishFirstRun } = await newCompany();
  const onDone = vi.fn();
  watchFirstAnswer(services, onDone);
  answer('Too early');
  finishFirstRun();
  const hired = services.agents.create({ name: 'Nora', createdBy: humanId });
  answer('Welcome, Nora.', openDirectChat(services, manager.id, hired.id));
  answer(['Here are the invoices.', 'Shall I look for them every month?']);
  answer('The other folder was empty.');
  say();
  answer('I could not open the folder.', undefined, false);
  answer('One thing:\n```ui\n{"type":"choice","question":"Which day","options":["Friday","Saturday"]}\n```');
  const ask = { title: 'How many are you?', createdBy: manager.id, assigneeKind: 'human' } as const;
  const { id } = services.tasks.create({ ...ask, widget: { type: 'form', fields: [{ name: 'n', label: 'People' }] } });
  answer('A question waits under Tasks.');
  expect([cards(), onDone.mock.calls.length]).toEqual([1, 0]);
  services.tasks.finish(id, { status: 'done', summary: '6' }, humanId);

  answer('The day is still to be said.');
  expect(cards()).toBe(1);
  say();
  answer('First');
  watchFirstAnswer(services, onDone);
  answer('Second');
  expect([cards(), onDone.mock.calls.length, readFirstAnswer(services.kv)?.cards]).toEqual([2, 1, true]);
});

test('a company that has had answers before gets no cards', async () => {
  const { services, answer, cards, finishFirstRun } = await newCompany();
  answer('Long ago');
  finishFirstRun();
  const onDone = vi.fn();
  watchFirstAnswer(services, onDone);
  answer('Today');
  expect([cards(), onDone.mock.calls.length]).toEqual([0, 1]);
});

test('a PC that joins a company offers no first steps there, whoever answers on it first', async () => {
  const { services, answer, cards } = await newCompany();
  watchFirstAnswer(services, vi.fn());
  joinedCompany(services, 'Acme');
  answer('The invoices are out.');
  expect(cards()).toBe(0);
});

test('each agent gets one task for what it lacks, one after the other, once pictures can be made', async () => {
  const { services, mara, ben, connect } = await makingCompany();
  const { agents, tasks, clock } = services;
  agents.update(ben, { voice: { name: 'alto' } });
  services.outside = { ...services.outside, env: {} };
  const open = (agentId: string) =>
    tasks.repo
      .openFor(agentId)
      .map(({ title, waitingOn }) => [title, waitingOn?.until && waitingOn.until - clock.now()]);
  onTestFinished(keepFacesMade(services));
  expect(tasks.list()).toEqual([]);

  await connect('openai');
  expect([open(mara), open(ben)]).toEqual([
    [['Give yourself a face and a voice', 300_000]],
    [['Give yourself a face', 390_000]],
  ]);
  const { length } = tasks.list();
  onTestFinished(keepFacesMade(services));
  expect(tasks.list()).toHaveLength(length);
  createFaceTask(services, agents.require(ben), { again: clock.now() });
  expect(open(ben)).toContainEqual(['Make a new portrait', undefined]);
});
