import { isRequest } from '../../../common/records/is-request.ts';
import { openStatuses } from '../../../common/tasks/task-state.ts';
import { askNoLonger } from '../../devices/company/now-leads.ts';
import type { Services } from '../../services.ts';
import { giveTask } from '../../tasks/work/giving/give-task.ts';

/**
 * Somebody leads the company no more: what they had given agents to do goes on with no more rights than a colleague's words, and
 * the owner is asked for what they were to allow.
 */
export function endPartnersWord(services: Services, personId: string): void {
  const { db, tasks } = services;
  askNoLonger(services, personId);
  const given = db.all(`SELECT id FROM tasks WHERE ledger ->> '$.partner' = ?`, [personId]);
  for (const { id } of given)
    tasks.emit(
      tasks.mutate(String(id), ({ ledger }) => {
        delete ledger.partner;
      }),
    );
  const held = tasks.repo.list({ assigneeKind: 'human', assigneeId: personId, status: openStatuses });
  for (const { id } of held.filter(isRequest)) giveTask(services, id, { kind: 'human' }, personId);
}
