import { isPersonId } from '../../../common/ids.ts';
import { assigneeOf, giversOf } from '../../../common/tasks/task-state.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { wakeOrNotify } from '../../tasks/work/wake-or-notify.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';

/** What somebody who is gone had given colleagues to do: nobody waits for it any more, and they would do it unheard. */
export function tellHolders(services: Services, { personId }: { personId: string }): void {
  const given = services.tasks
    .list({ assigneeKind: 'human', status: ['open', 'waiting'], includeSteps: true, limit: 1000 })
    .filter((task) => giversOf(task).includes(personId));
  const name = memberDisplayName(services, personId);
  const owner = services.people.ownerName();
  for (const holder of new Set(given.map(assigneeOf))) {
    const tasks = given.filter((task) => assigneeOf(task) === holder);
    const [task, another] = tasks;
    if (!task || !isPersonId(holder) || holder === personId) continue;
    const what = another ? countOf(tasks.length, 'task') : cutText(task.title, 80);
    const place = another ? { route: '#/tasks' } : { taskId: task.id };
    const body = `Ask ${owner} whether it is still needed.`;
    wakeOrNotify(services, holder, {
      kind: 'todo',
      title: `${name}, who gave you this, has left: ${what}`,
      body,
      ...place,
    });
  }
}
