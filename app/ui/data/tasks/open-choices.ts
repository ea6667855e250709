import { isForGood, type RequestChoice, securityOrigin } from '../../../../common/records/security-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { session } from '../../foundation/link/session.ts';

/** On a plain line anybody may be speaking: the runtime takes no "Always" from there. */
export function isOpenHere(choice: RequestChoice): boolean {
  return session.value?.secure !== false || !isForGood(choice);
}

/** The same for an option of a to-do, which may stand for a security request. */
export function isOptionOpen(todo: Pick<Task, 'origin'> | undefined, value: unknown): boolean {
  return todo?.origin?.source !== securityOrigin.source || isOpenHere(value as RequestChoice);
}
