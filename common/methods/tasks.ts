import { is } from '../fields/is.ts';
import { assigneeKinds, type TaskStatus, type TaskView } from '../records/task.ts';
import { maxCardTasks } from '../tasks/cards/waiting-card.ts';
import { maxTaskLines } from '../tasks/steps.ts';
import { closedStatuses, openStatuses } from '../tasks/task-state.ts';
import { maxCardReply } from '../written-limits.ts';
import { instantField } from './instant-field.ts';
import { attachmentsField } from './line-fields.ts';
import { lineFromField } from './line-from-field.ts';
import { longList, method, reading, skip } from './method.ts';
import { newTaskFields, taskField, taskPatchField } from './task-fields.ts';

const id = is.id;
const { title, target, time, clientId, pasted } = taskField;
const cardIds = is.ids(maxCardTasks).schema({ items: id.shape.keywords }).bounded();

const statusWords = is.texts(openStatuses.length + closedStatuses.length, 20);

export const taskMethods = {
  'tasks.list': longList<TaskView>().takes(
    'Lists quests and loose to-dos; with includeSteps, the to-dos inside quests too.',
    {
      conversationId: id.maybe(),
      kind: taskField.kind,
      // Its reader words an unknown status for the owner and for a colleague differently.
      status: is.field<string[], readonly TaskStatus[]>(statusWords.shape.keywords, statusWords.read).maybe(),
      assigneeKind: is.oneOf(assigneeKinds).maybe(),
      assigneeId: is.memberId.maybe(),
      spaceId: id.maybe(),
      search: is.text(200, { allowEmpty: true }).maybe(),
      includeSteps: is.boolean.maybe(),
      limit: is.integer(1, 1000).maybe(),
      skip,
      completedSince: instantField.maybe(),
      completedBefore: instantField.maybe(),
      givenBy: is.memberId.maybe(),
      newest: is.boolean.maybe().about('The newest first.'),
      olderThan: is
        .record({ createdAt: is.integer(0), id })
        .maybe()
        .about('Goes on behind the last task of a list with the newest first.'),
    },
  ),
  'tasks.get': reading<TaskView & { workedMs?: number }>().takes('Gives one task with its to-dos.', {
    id,
    workedSince: instantField.maybe().about('Also gives how long agents have worked on them on this PC since then.'),
  }),
  'tasks.create': method<TaskView>().takes('Makes a quest or a to-do for "me", "team", an agent or a colleague.', {
    conversationId: id.maybe(),
    kind: taskField.kind,
    ...newTaskFields,
    plan: taskField.plan,
    to: target.maybe(),
    dependsOn: taskField.dependsOn,
    parentId: id.maybe(),
    widget: is.object().maybe(),
    clientId,
    private: is.boolean.maybe(),
  }),
  'tasks.addLine': method<{ tasks: TaskView[]; failed: string[]; why?: string }>().takesOnly(
    'Makes a to-do or task of each line of a text; a time phrase in it gives the time.',
    {
      text: is.words(maxTaskLines, { allowEmpty: true }).maybe(),
      clientId: is.text(100),
      attachments: attachmentsField,
      quest: id.maybe(),
      slotAt: time,
      picked: is.text(200).maybe(),
      dropped: is.texts(20, 200).schema({ items: undefined }).maybe(),
      /** Else a line without a time goes to the team, and a day alone, as "tomorrow", is none. */
      to: is.oneOf(['me']).maybe(),
      from: lineFromField,
      pasted,
      /** How long it had waited on the device for a link. */
      waitedMs: is.integer(0).maybe(),
    },
  ),
  'tasks.update': method<TaskView>().takesOnly('Changes a task; with rev, only while it is still at that revision.', {
    id,
    rev: is.integer(0).maybe(),
    patch: taskPatchField,
    pasted,
  }),
  'tasks.give': method<TaskView>().takesOnly('Gives a task to "me", "team", an agent or a colleague.', {
    id,
    to: target,
    note: is.words(4000).maybe(),
    /** The revision of which the page showed every word with the press. */
    seenRev: is.integer(0).maybe(),
  }),
  'tasks.undo': method<TaskView>().takesOnly(
    "Takes back a task's newest change of the last 24 hours, or the one named.",
    {
      id,
      changeId: is.text(40).maybe(),
    },
  ),
  'tasks.finish': method<TaskView>().takesOnly(
    'Ends a task as done or dropped; a to-do with a widget that is done is answered.',
    {
      id,
      status: is.oneOf(closedStatuses).maybe(),
      answer: taskField.answer,
      note: is.words(2000, { allowEmpty: true }).maybe(),
      clientId,
      doneCount: taskField.doneCount,
      movedAt: taskField.movedAt,
      wording: taskField.wording,
      pasted,
    },
  ),
  'tasks.answerCard': method<TaskView[]>().takesOnly(
    'Answers a "Waiting on you" card, named by the ids of its tasks.',
    {
      ids: cardIds,
      reply: is.words(maxCardReply, { allowEmpty: true }).maybe(),
      choice: is.text(300).maybe().words(),
      decline: is.boolean.maybe(),
      pasted,
      /** The card's, as the person saw it. Said of an answer that has waited for a link: the same tasks may ask anew. */
      since: time,
    },
  ),
  'tasks.laterCard': method<TaskView[]>().takesOnly(
    'Puts a "Waiting on you" card off, by default until 09:00 tomorrow.',
    { ids: cardIds, until: time },
  ),
  'tasks.handOverItem': method<TaskView>().takesOnly('Makes a task of a checklist item and gives it to somebody.', {
    id,
    itemId: is.text(80),
    to: target,
  }),
  'tasks.runAgain': method<TaskView>().takesOnly('Makes a new task like a finished one.', { id, title: title.maybe() }),
  'tasks.delete': method().takes('Deletes a task with its to-dos, reminders and room.', { id }),
};
