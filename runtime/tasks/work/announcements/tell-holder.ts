import { isHumanId, isPersonId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { assigneeOf, isOpenTask } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { colleaguesNow } from '../../../visibility/turn-now.ts';
import { questClosedPrefix } from '../texts.ts';
import { notifyOfEnd } from './notify-of-end.ts';

/** Whoever has a to-do that somebody else ends or deletes (`task` as it was then): they would do it all the same. */
export function tellHolder(services: Services, task: Task, by: string): void {
  const holder = assigneeOf(task);
  if (!isHumanId(holder) || holder === by || isQuestion(task) || !isNews(task, holder, by)) return;
  const quest = by === systemId && task.parentId ? services.tasks.repo.get(task.parentId) : undefined;
  const who = quest?.ledger.changes?.findLast(({ kind }) => kind === 'finish')?.by ?? by;
  if (who === holder) return;
  const end = task.status === 'done' ? 'doneBefore' : 'calledOff';
  const reason = task.result?.summary.replace(questClosedPrefix, '');
  const id = services.tasks.repo.get(task.id)?.id;
  notifyOfEnd(services, holder, { title: task.title, id }, end, memberDisplayName(services, who), reason);
}

/** It just goes from where it was asked. */
function isQuestion({ createdBy, widget }: Task): boolean {
  return widget !== undefined && !isHumanId(createdBy);
}

/** What an agent closes for the owner, or for those whose words it works on, it closes by their word. */
function isNews(task: Task, holder: string, by: string): boolean {
  if (isHumanId(by)) return true;
  if (by === systemId) return task.result?.summary.startsWith(questClosedPrefix) === true;
  return (task.status === 'dropped' || isOpenTask(task)) && isPersonId(holder) && !colleaguesNow().includes(holder);
}
