import type { ApprovalChoice } from '../../../common/records/security-request.ts';
import { ifBuilt, refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';

/** Sends an answer to the person's other PCs, of which one asked. `onGone` runs later when none of them waits for it. */
export function answerOnOwnPcs(
  { devices }: Services,
  _requestId: string,
  _choice: ApprovalChoice,
  _onGone: () => void,
): 'none' | 'offline' | 'sent' {
  return ifBuilt(devices) ? refuseNotBuilt('answerOnOwnPcs') : 'none';
}
