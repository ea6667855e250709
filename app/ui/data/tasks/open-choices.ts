import { isForGood, type RequestChoice } from '../../../../common/records/security-request.ts';
import { session } from '../../foundation/link/session.ts';

/** On a plain line anybody may be speaking: the runtime takes no "Always" from there. */
export function isOpenHere(choice: RequestChoice): boolean {
  return session.value?.secure !== false || !isForGood(choice);
}
