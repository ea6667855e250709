import { humanId, isHumanId } from '../../../../common/ids.ts';
import type { AssigneeKind, Task } from '../../../../common/records/task.ts';
import { teamWord } from '../../../../common/tasks/task-state.ts';
import { type NextRoute, setNextTaskRoute } from '../../../models/next-model.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import type { RouterReasons } from '../router/routed-why.ts';

/** What work is given to. */
export interface WorkTarget {
  kind: AssigneeKind;
  /** An agent or a colleague; absent for the owner and for "team". */
  id?: string;
  /** With "team": only agents of this team are considered. */
  team?: string;
  routed?: RouterReasons;
}

/** A giver's wish for the turns that an agent takes on the task. */
export type TaskRoute = Pick<NextRoute, 'effort' | 'temperature'>;

export function parseWorkTarget(words: string, callerId: string): WorkTarget {
  const id = /^(me|self|myself)$/i.test(words.trim()) ? callerId : words.trim();
  if (id === teamWord) return { kind: 'team' };
  if (id === humanId) return { kind: 'human' };
  return { kind: isHumanId(id) ? 'human' : 'agent', id };
}

export function storeTaskRoute(services: Services, task: Task, route: TaskRoute | undefined, giverId: string): void {
  if (!route || task.assigneeKind !== 'agent' || !task.assigneeId) return;
  const reason = `given by ${memberDisplayName(services, giverId)}`;
  setNextTaskRoute(services.kv, task.assigneeId, task.id, { ...route, reason, at: services.clock.now() });
}
