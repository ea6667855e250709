import { expect, test, vi } from 'vitest';
import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { humanId } from '../../../common/ids.ts';
import { type TaskView, taskFromRow } from '../../../common/records/task.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { saveBlockFiles } from '../../org/chats/files/block-files.ts';
import { addressedSeqs } from '../../org/delivery/addressed-marks.ts';
import type { TaskService } from '../work/task-service.ts';
import { declineTodo } from './answer-ask.ts';
import { answerEvidence, answerFiles } from './answer-files.ts';
import { type AnswerRequest, postAnswer } from './post-answer.ts';

const [take, scan, missing] = ['a'.repeat(64), 'b'.repeat(64), 'c'.repeat(64)];
const stored = [
  { id: take, name: 'take.webm', mime: 'application/octet-stream', size: 9, createdAt: 1, durationMs: 500 },
  { id: scan, name: 'scan.pdf', mime: 'application/pdf', size: 9, createdAt: 1 },
];

/** Ben has asked the owner in a chat with Mara. Tasks and files are stand-ins. */
async function askedByBen() {
  const tasks = new Map<string, TaskView>();
  const update = vi.fn<TaskService['update']>();
  const offer = vi.fn(async () => {});
  const company = await testCompany({
    turns: { offer },
    dispatcher: { quietArrived() {} },
    files: { get: (id) => stored.find((file) => file.id === id), path: (id) => `/files/${id[0]}` },
    tasks: {
      get: (id) => tasks.get(id),
      update,
      finish: (id, { status, summary, evidence = [], answer }) =>
        Object.assign(tasks.get(id)!, { status, result: { summary, evidence, answer } }),
    },
  });
  const { services, ben, mara } = company;
  const conversationId = company.chat([ben, mara]);
  const ask = () => company.say(conversationId, 'Which?', { authorId: ben, authorKind: 'agent', deliver: false });
  const message = ask();
  return {
    ...company,
    conversationId,
    message,
    ask,
    update,
    offer,
    answers: () => services.chats.messages(conversationId).filter(({ kind }) => kind === 'answer'),
    addTask(id: string, fields: Partial<TaskView> = {}): TaskView {
      const task = taskFromRow({ id, title: 'Sign it', status: 'open', assignee_kind: 'human', created_by: ben });
      const view = { steps: [], progress: { done: 0, total: 0 }, conversationTitle: '', running: false };
      tasks.set(id, { ...task, ...view, ...fields });
      return tasks.get(id)!;
    },
    answer(more: Partial<AnswerRequest> = {}) {
      const texts = { text: 'Blue', summary: 'Blue', blockKey: 'pick', receiptKey: 'pick' };
      postAnswer(services, { ...texts, by: humanId, conversationId, message, files: [], wake: true, ...more });
    },
  };
}

test('an answer is posted once, as a reply, and wakes the asker alone', async () => {
  const { services, ben, mara, conversationId, message, answer, answers, offer } = await askedByBen();
  answer({ question: 'Which?' });
  answer({ question: 'Which?' });
  expect(answers()).toMatchObject([
    {
      body: 'Blue',
      authorKind: 'human',
      replyTo: message.id,
      meta: { answer: { blockKey: 'pick', question: 'Which?' } },
    },
  ]);
  expect(services.wakes.list(ben)).toMatchObject([{ reason: 'message', conversationId }]);
  expect(services.wakes.list(mara)).toEqual([]);
  expect([...addressedSeqs(services, ben, conversationId)]).toEqual([answers()[0]!.seq]);
  expect(offer).toHaveBeenCalledWith(ben, conversationId, 'normal');
});

test('a later ask that uses the same block id gets its own answer', async () => {
  const { ask, answer, answers } = await askedByBen();
  answer();
  answer({ message: ask(), text: 'Red' });
  expect(answers().map(({ body }) => body)).toEqual(['Blue', 'Red']);
});

test('without a line in a chat, the wake carries the answer and its files', async () => {
  const { services, ben, addTask, answer } = await askedByBen();
  const files = answerFiles(services, { file: scan });
  answer({ conversationId: 'ch_deleted0', message: undefined, task: addTask('todo'), files });
  const note = 'Reply to my to-do "Sign it":\nBlue\npath: /files/b (scan.pdf, application/pdf)';
  expect(services.wakes.list(ben)).toMatchObject([{ reason: 'answer', taskId: 'todo', note }]);
});

test('the line stands without a wake when none is wanted, and an archived asker finds it once it is restored', async () => {
  const { services, ben, answer, answers } = await askedByBen();
  answer({ wake: false });
  expect(services.wakes.list(ben)).toEqual([]);
  vi.spyOn(services.agents, 'get').mockReturnValue({ ...services.agents.require(ben), archivedAt: 1 });
  answer({ receiptKey: 'pick@2' });
  expect(answers()).toHaveLength(2);
  expect(services.wakes.list(ben)).toMatchObject([{ reason: 'message' }]);
});

test('answers hand in the stored files they name, and cite them', async () => {
  const { services } = await askedByBen();
  const recording = answerFiles(
    services,
    { file: take, files: [take, missing, '../x'], mime: 'audio/webm' },
    { type: 'record' },
  );
  expect(recording).toEqual([
    { attachment: { fileId: take, name: 'take.webm', mime: 'audio/webm', size: 9, durationMs: 500 }, path: '/files/a' },
  ]);
  expect(answerFiles(services, { file: scan, mime: 'text/html' }, { type: 'record' })[0]?.attachment.mime).toBe(
    'application/pdf',
  );
  const namesakes = answerFiles(services, { files: [scan, scan, missing], names: ['May.pdf', 'June.pdf', 'July.pdf'] });
  expect(namesakes.map(({ attachment }) => attachment.name)).toEqual(['May.pdf', 'June.pdf']);

  saveBlockFiles(services, 'msg_1', 0, { ids: [take], bytes: 9 });
  const ofApp = answerFiles(services, { file: scan }, { type: 'app', messageId: 'msg_1', index: 0 });
  expect(answerEvidence('Done', ofApp, {})).toEqual([{ kind: 'file', label: 'take.webm', ref: take }]);
  expect(answerEvidence('Done', [], { files: [missing, 'in/a.md'] })).toEqual([
    { kind: 'file', label: 'a.md', ref: 'in/a.md' },
  ]);
  expect(answerEvidence('Done', [], 'yes')).toEqual([{ kind: 'note', label: 'Done' }]);
});

test('a decline drops the to-do once, notes it in the quest and wakes the asker on its own step', async () => {
  const { services, ben, mara, conversationId, addTask, answers, update } = await askedByBen();
  const step = addTask('step', { assigneeKind: 'agent', assigneeId: ben });
  addTask('quest', { assigneeKind: 'agent', assigneeId: mara, steps: [step] });
  const ask = { task: addTask('todo', { parentId: 'quest', conversationId }), by: humanId, blockKey: 'todo' };
  const decline = declineFromReason(' no  time ');

  declineTodo(services, ask, decline);
  expect(declineTodo(services, ask, decline)).toMatchObject({
    status: 'dropped',
    result: { summary: 'Declined: no time' },
  });
  const fact = 'The person declined "Sign it": no time. I find a way without them.';
  expect(update.mock.calls).toEqual([['quest', { fact }, humanId]]);
  expect(answers()).toMatchObject([{ body: "I can't do this: no time", taskId: 'todo' }]);
  expect(services.wakes.list(ben)).toMatchObject([{ reason: 'message', taskId: 'step' }]);

  expect(() => declineTodo(services, { ...ask, task: step }, decline)).toThrow('Only to-dos can be declined.');
  expect(() => declineTodo(services, { ...ask, task: addTask('done', { status: 'done' }) }, decline)).toThrow(
    'already finished',
  );
});
