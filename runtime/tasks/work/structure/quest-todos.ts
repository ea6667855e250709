// A quest's open to-dos end with it, and come back with it.

import { setFields } from '../../../../common/columns.ts';
import { systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { recordChange } from '../../../../common/tasks/changes.ts';
import { agentOwnerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { capitalized, cutText } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { questClosedPrefix, quotedTitle, titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { waitAgain } from './release-dependents.ts';

export function openTodosOf({ tasks }: Pick<Services, 'tasks'>, quest: Task): Task[] {
  return tasks.repo.children(quest.id).filter(({ status }) => !isClosedStatus(status));
}

export function closeQuestTodos(services: Services, quest: Task): void {
  const summary = `${questClosedPrefix}${quest.result?.summary.trim() || quest.status}`;
  for (const { id } of openTodosOf(services, quest)) {
    const close = () => services.tasks.finish(id, { status: 'dropped', summary, quiet: true }, systemId);
    guarded(services.log, 'a to-do of a closed quest stayed open', close, { taskId: id });
  }
}

/** Brings back the to-dos that the quest's closing at `closedAt` dropped, and tells their agents. */
export function questReopened(services: Services, quest: Task, closedAt: number, by: string): void {
  const dropped = services.tasks.repo.children(quest.id).filter((todo) => endedWithQuest(todo, closedAt));
  const reopened = dropped.flatMap(
    (todo) =>
      guarded(services.log, 'a to-do of a reopened quest stayed closed', () => reopen(services, todo, by), {
        taskId: todo.id,
      }) ?? [],
  );
  for (const todo of reopened) {
    services.tasks.emit(todo);
    const text = `Open again with its quest: ${cutText(todo.title, 60)}`;
    services.tasks.line(todo, { text, details: { status: todo.status } }, by);
    guarded(services.log, 'what a to-do had let go does not wait again', () => waitAgain(services, todo, closedAt, by));
  }
  if (reopened.length > 0) services.tasks.emitStored(quest.id);

  const opened = `${capitalized(memberDisplayName(services, by))} opened the quest ${quotedTitle(quest, 120)} again`;
  for (const agentId of new Set(reopened.flatMap((todo) => agentOwnerOf(todo) ?? []))) {
    const own = reopened.filter((todo) => agentOwnerOf(todo) === agentId);
    const list = own.map((todo) => titleAndId(todo, 80)).join(', ');
    const note = `${opened}; my to-dos in it are open again: ${list}.`;
    const wokenBy = wordsOfTasks(quest, ...own);
    if (agentId !== by) wakeOrNotify(services, agentId, { reason: 'task', taskId: quest.id, note, wokenBy });
  }
}

function endedWithQuest({ status, completedAt = 0, result }: Task, closedAt: number): boolean {
  return status === 'dropped' && completedAt >= closedAt && result?.summary.startsWith(questClosedPrefix) === true;
}

function reopen({ tasks }: Services, todo: Task, by: string): Task {
  const closing = todo.ledger.changes?.findLast((change) => change.kind === 'finish' && change.by === systemId);
  const waitingOn = (closing?.before.status === 'waiting' && closing.before.waitingOn) || undefined;
  return tasks.mutate(todo.id, (draft, now) => {
    setFields(draft, {
      status: waitingOn ? 'waiting' : 'open',
      waitingOn,
      completedAt: undefined,
      // Of one that had been opened again before.
      result: closing?.before.result ?? undefined,
    });
    draft.ledger.movedAt = now;
    recordChange(draft, todo, by, 'update', now);
  });
}
