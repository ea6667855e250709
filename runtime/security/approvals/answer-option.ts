import { OstrelError } from '../../../common/errors.ts';
import type { ApprovalChoice } from '../../../common/records/security-request.ts';
import { type CallerScope, isOwnWindowOrDevice } from '../../../common/rpc.ts';

/** The answer that a caller may give to a security request. A colleague allows one step, never a setting. */
export function answerOption(scope: CallerScope | undefined, choice: ApprovalChoice): ApprovalChoice {
  if (!scope || isOwnWindowOrDevice(scope)) return choice;
  if (scope.kind === 'person') return choice === 'decline' ? choice : 'once';
  return refuseAnswer();
}

export function refuseAnswer(): never {
  throw new OstrelError('forbidden', 'A security request is answered by the person themselves.');
}
