import { dropUndefined } from '../../common/columns.ts';
import { humanId } from '../../common/ids.ts';
import { chatOrigin, type Origin, originChatId } from '../../common/origin.ts';
import { sharedColumns, shownToMembers } from '../../common/records/shared-columns.ts';
import type { Task, TaskView } from '../../common/records/task.ts';
import type { TaskLedger } from '../../common/records/task-ledger.ts';
import { lastStandingChange } from '../../common/tasks/changes.ts';
import type { Services } from '../services.ts';
import { colleagueChatAccess } from './chat-access.ts';
import { chatTitleOf } from './chat-title-of.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { colleagueCanSeeTask } from './readable-tasks.ts';

const shownEntries = shownToMembers(sharedColumns.tasks.ledger.fields);

type Needs = Pick<Services, 'db' | 'settings' | 'agents' | 'chats' | 'tasks' | 'people'>;

/** A task, or its view with the steps, in a colleague's naming and without the titles of chats closed to them. */
export function taskForColleague<Shown extends Task & Partial<TaskView>>(
  services: Needs,
  personId: string,
  task: Shown,
): Shown {
  const view = (id: string) => idForColleague(personId, id);
  const { assignedBy, waitingOn, origin, steps, conversationTitle } = task;
  return dropUndefined({
    ...task,
    createdBy: view(task.createdBy),
    assignedBy: assignedBy && view(assignedBy),
    assigneeId: assigneeFor(personId, task),
    waitingOn: waitingOn?.who ? { ...waitingOn, who: view(waitingOn.who) } : waitingOn,
    ledger: { ...ledgerFor(personId, task.ledger), undoable: lastStandingChange(task, personId) },
    origin: origin && originFor(services, personId, origin),
    conversationTitle: conversationTitle && titleFor(services, personId, task.conversationId),
    steps: steps
      ?.filter((step) => !step.private || colleagueCanSeeTask(services.db, personId, step))
      .map((step) => taskForColleague(services, personId, step)),
  });
}

/** A human's task without an assignee is the reader's own. */
function assigneeFor(personId: string, { assigneeKind, assigneeId }: Task): string | undefined {
  if (assigneeKind !== 'human') return assigneeId;
  return assigneeId === personId ? undefined : idForColleague(personId, assigneeId ?? humanId);
}

/** What a member's PC gets of it, and what was changed. */
function ledgerFor(personId: string, ledger: TaskLedger): TaskLedger {
  const view = (id: string) => idForColleague(personId, id);
  return dropUndefined<TaskLedger>({
    ...Object.fromEntries(Object.entries(ledger).filter(([name]) => shownEntries.includes(name))),
    givers: ledger.givers?.map(view),
    checklist: ledger.checklist?.map((item) => (item.owner ? { ...item, owner: view(item.owner) } : item)),
    changes: sinceGivenTo(personId, ledger.changes)?.map(({ by, undoneBy, ...change }) =>
      dropUndefined({ ...change, by: view(by), undoneBy: undoneBy && view(undoneBy) }),
    ),
  });
}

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
