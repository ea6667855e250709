import { errorData } from '../../../common/errors.ts';
import type { ApprovalChoice } from '../../../common/records/security-request.ts';
import { ifBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';

const timeoutMs = 15_000;

/** Sends an answer to the person's other PCs, of which one asked. `onGone` runs later when none of them waits for it. */
export function answerOnOwnPcs(
  { devices, pcs, log }: Services,
  id: string,
  answer: ApprovalChoice,
  onGone: () => void,
): 'none' | 'offline' | 'sent' {
  const own = ifBuilt(devices) ? pcs.own().map((pc) => pc.id) : [];
  if (own.length === 0) return 'none';
  const online = own.filter((pc) => devices.isOnline(pc));
  if (online.length === 0) return 'offline';
  const calls = online.map((pc) => devices.call(pc, 'security.answer', { id, answer }, { timeoutMs }));
  Promise.any(calls).catch(({ errors }: AggregateError) => {
    // A PC that is offline may be the one that asked.
    const gone = online.length === own.length && errors.every((error) => errorData(error).code === 'not_found');
    if (gone) guarded(log, 'security request to-do not closed', onGone, { id });
    else log.warn('security answer not delivered', { id });
  });
  return 'sent';
}
