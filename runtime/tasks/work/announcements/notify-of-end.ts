import type { Task } from '../../../../common/records/task.ts';
import { type HandOverEnd, handOverEnds } from '../../../../common/tasks/hand-over-ends.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { plainSnippet } from '../../../../common/text/plain-text.ts';
import type { Services } from '../../../services.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';

/** The notice that tells a person how work ended for them. Agents are woken with such news. */
export function notifyOfEnd(
  services: Pick<Services, 'db' | 'bus' | 'agents' | 'wakes' | 'notifications'>,
  personId: string,
  /** Without an id when it is gone. */
  task: Pick<Task, 'title'> & { id?: string },
  end: HandOverEnd,
  by: string,
  reason = '',
): void {
  const { notice: kind, title, listed } = handOverEnds[end];
  const place = task.id ? { taskId: task.id } : { route: '#/tasks' };
  const about = { title: title(cutText(task.title, 80), by), body: plainSnippet(reason, 160), ...place };
  wakeOrNotify(services, personId, listed ? { kind, ...about } : { kind, ...about, unlisted: true });
}
