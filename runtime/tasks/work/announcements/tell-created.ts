import { isHumanId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { assigneeOf, waitsOnTasks } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { afterWrite } from '../after-write.ts';
import { tellNewOwner } from '../giving/owner-change.ts';
import { tellChanged } from './tell-changed.ts';

export function tellCreated(services: Services, task: Task): void {
  const by = task.createdBy;
  // An ask shows in the room by its own line.
  const isAsk = task.assigneeKind === 'human' && task.widget && !isHumanId(by) && by !== systemId;
  if (task.parentId && !task.messageId && !isAsk) {
    services.tasks.line(
      task,
      { text: `Part: ${cutText(task.title, 60)} · ${memberDisplayName(services, assigneeOf(task))}` },
      by,
    );
  }
  if (task.status === 'waiting' && !(waitsOnTasks(task) && task.dependsOn)) {
    tellChanged(services, { ...task, status: 'open', waitingOn: undefined }, task, by);
    if (task.assigneeKind === 'agent') return;
  }
  // Work behind other tasks reaches its owner when it is released, but it needs one before that.
  if (!waitsOnTasks(task) || task.assigneeKind === 'team')
    afterWrite(services, task, () => tellNewOwner(services, task, by));
}
