import { dropUndefined } from '../../common/columns.ts';
import { humanId } from '../../common/ids.ts';
import { type Changeable, changeable } from '../../common/methods/task-fields.ts';
import { chatOrigin, type Origin, originChatId } from '../../common/origin.ts';
import { sharedColumns, shownToMembers } from '../../common/records/shared-columns.ts';
import type { Task, TaskView, WaitingOn } from '../../common/records/task.ts';
import type { ChecklistItem, TaskChange, TaskLedger } from '../../common/records/task-ledger.ts';
import { lastStandingChange } from '../../common/tasks/changes.ts';
import type { Services } from '../services.ts';
import { colleagueChatAccess } from './chat-access.ts';
import { chatTitleOf } from './chat-title-of.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { withoutQuote } from './quoted-lines.ts';
import { colleagueCanSeeTask } from './readable-tasks.ts';
import { inForm, toAll, toldTo } from './told.ts';

type Needs = Pick<Services, 'db' | 'settings' | 'agents' | 'chats' | 'tasks' | 'people'>;

const taskTells = {
  id: toAll,
  conversationId: toAll,
  messageId: toAll,
  parentId: toAll,
  kind: toAll,
  status: toAll,
  waitingOn: inForm,
  result: toAll,
  completedAt: toAll,
  assigneeKind: toAll,
  assigneeId: inForm,
  assignedBy: inForm,
  createdBy: inForm,
  dependsOn: toAll,
  widget: toAll,
  ledger: inForm,
  sort: toAll,
  rev: toAll,
  createdAt: toAll,
  updatedAt: toAll,
  private: toAll,
  spaceId: toAll,
  files: toAll,
  origin: inForm,
  ofCompany: toAll,
  steps: inForm,
  progress: toAll,
  conversationTitle: inForm,
  running: toAll,
  // What they may change, they read.
  ...(Object.fromEntries(Object.values(changeable).map((name) => [name, toAll])) as Record<Changeable, typeof toAll>),
} as const satisfies Record<keyof TaskView, object>;

/** A task, or its view with the steps, in a colleague's naming and without the titles of chats closed to them. */
export function taskForColleague<Shown extends Task & Partial<TaskView>>(
  services: Needs,
  personId: string,
  stored: Shown,
): Shown {
  // Two PCs may have brought them and the task together.
  const task = withoutQuote(services, stored, [personId]);
  const view = (id: string) => idForColleague(personId, id);
  const { assignedBy, waitingOn, origin, steps, conversationTitle } = task;
  return toldTo<'colleague', Task & Partial<TaskView>, typeof taskTells>('colleague', task, taskTells, {
    createdBy: view(task.createdBy),
    assignedBy: assignedBy && view(assignedBy),
    assigneeId: assigneeFor(personId, task),
    waitingOn: waitingOn && toldTo('colleague', waitingOn, waitTells, { who: waitingOn.who && view(waitingOn.who) }),
    ledger: { ...ledgerFor(personId, task.ledger), undoable: lastStandingChange(task, personId) },
    origin: origin && originFor(services, personId, origin),
    conversationTitle: conversationTitle && titleFor(services, personId, task.conversationId),
    steps: steps
      ?.filter((step) => !step.private || colleagueCanSeeTask(services.db, personId, step))
      .map((step) => taskForColleague(services, personId, step)),
  }) as Shown;
}

/** A human's task without an assignee is the reader's own. */
function assigneeFor(personId: string, { assigneeKind, assigneeId }: Task): string | undefined {
  if (assigneeKind !== 'human') return assigneeId;
  return assigneeId === personId ? undefined : idForColleague(personId, assigneeId ?? humanId);
}

/** As on their own PC, and with the changes that they can take back. */
function ledgerFor(personId: string, ledger: TaskLedger): TaskLedger {
  const view = (id: string) => idForColleague(personId, id);
  const shown = shownToMembers(sharedColumns.tasks.ledger.fields);
  return dropUndefined<TaskLedger>({
    ...Object.fromEntries(Object.entries(ledger).filter(([name]) => shown.includes(name))),
    givers: ledger.givers?.map(view),
    checklist: ledger.checklist?.map((item) =>
      toldTo('colleague', item, itemTells, { owner: item.owner && view(item.owner) }),
    ),
    changes: sinceGivenTo(personId, ledger.changes)?.map((change) =>
      toldTo('colleague', change, changeTells, {
        by: view(change.by),
        undoneBy: change.undoneBy && view(change.undoneBy),
      }),
    ),
  });
}

const waitTells = {
  on: toAll,
  who: inForm,
  ids: toAll,
  why: toAll,
  behind: toAll,
  since: toAll,
  until: toAll,
  later: toAll,
  followedUp: toAll,
  byStop: toAll,
  gaveUp: toAll,
} as const satisfies Record<keyof WaitingOn, object>;

const itemTells = {
  id: toAll,
  text: toAll,
  done: toAll,
  owner: inForm,
  taskId: toAll,
} as const satisfies Record<keyof ChecklistItem, object>;

const changeTells = {
  id: toAll,
  at: toAll,
  by: inForm,
  kind: toAll,
  before: toAll,
  after: toAll,
  isFinal: toAll,
  undone: toAll,
  undoneBy: inForm,
} as const satisfies Record<keyof TaskChange, object>;

/** What the task said before it was given to them was not said to them. */
function sinceGivenTo(personId: string, changes: TaskLedger['changes']): TaskLedger['changes'] {
  return changes?.slice(changes.findLastIndex(({ after }) => after.assigneeId === personId) + 1);
}

function originFor(services: Pick<Services, 'db'>, personId: string, origin: Origin): Origin {
  const chatId = originChatId(origin);
  return chatId && !colleagueChatAccess(services.db, personId, chatId) ? chatOrigin(chatId) : origin;
}

function titleFor(services: Needs, personId: string, chatId: string | undefined): string {
  return chatId && colleagueChatAccess(services.db, personId, chatId) ? chatTitleOf(services, chatId, personId) : '';
}
