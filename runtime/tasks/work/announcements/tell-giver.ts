import { isHumanId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { assigneeOf, giversOf } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { notifyOfEnd } from '../giving/owner-change.ts';
import { questOwnedBy } from '../structure/quest-rules.ts';
import { titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { restingNews } from './news-of-end.ts';
import { resultLines } from './result-lines.ts';

/** Tells everybody through whose hands a finished task went, the last giver first. */
export function tellGiver(services: Services, task: Task, by: string, toldAlready?: string): void {
  if (task.result?.quiet) return;
  const owner = assigneeOf(task);
  const end = task.status === 'done' ? 'done' : 'dropped';
  // Whoever asked waits for the answer, also where its holder had told them to ask.
  const isWithdrawn = end === 'dropped' && isHumanId(by) && by !== owner;
  const givers = [...new Set([...giversOf(task), ...(isWithdrawn ? [task.createdBy] : [])])].filter(Boolean);
  for (const [index, giver] of givers.entries()) {
    if ([by, owner, systemId, toldAlready].includes(giver)) continue;
    if (isHumanId(giver))
      notifyOfEnd(services, giver, task, end, memberDisplayName(services, by), task.result?.summary);
    else wakeGiver(services, task, giver, givers[index - 1] ?? owner);
  }
}

function wakeGiver(services: Services, task: Task, giver: string, receiver: string): void {
  const owner = assigneeOf(task);
  const passedOn = receiver === owner ? '' : ` – ${memberDisplayName(services, owner)} had it at the end`;
  const news = `${titleAndId(task, 120)}, which I gave ${memberDisplayName(services, receiver)}, is ${task.status}${passedOn}.`;
  const quest = questOwnedBy(services, task, giver);
  const where = quest ? { taskId: quest.id } : { taskId: task.id, key: `child:${task.id}` };
  const about = { ...where, ...restingNews(services, task) };
  const note = [news, ...resultLines(services, task, true)].join('\n');
  wakeOrNotify(services, giver, { reason: 'child', ...about, note, wokenBy: wordsOfTasks(task) });
}
