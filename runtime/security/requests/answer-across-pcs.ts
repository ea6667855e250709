import { errorData } from '../../../common/error-data.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { Ok } from '../../../common/methods/method.ts';
import { type RequestChoice, requestChoices } from '../../../common/records/security-request.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { callingPersonId } from '../../visibility/caller.ts';

const timeoutMs = 15_000;
const maxIdLength = 100;

export interface Said {
  choice: RequestChoice;
  /** What the person wrote with it. */
  said?: string;
}

/** Sends an answer to the person's other PCs, of which one asked. `onGone` runs later when none of them waits for it. */
export function answerOnOwnPcs(
  { devices, pcs, log }: Pick<Services, 'log' | 'pcs' | 'devices'>,
  id: string,
  { choice: answer, said }: Said,
  onGone: () => void,
): 'none' | 'offline' | 'sent' {
  const own = pcs.own().map((pc) => pc.id);
  if (own.length === 0) return 'none';
  const online = own.filter((pc) => devices.isOnline(pc));
  if (online.length === 0) return 'offline';
  const by = callingPersonId();
  const calls = online.map((pc) => devices.call(pc, 'security.answer', { id, answer, by, said }, { timeoutMs }));
  Promise.any(calls).catch(({ errors }: AggregateError) => {
    // A PC that is offline may be the one that asked.
    const gone = online.length === own.length && errors.every((error) => errorData(error).code === 'not_found');
    if (gone) guarded(log, 'security request to-do not closed', onGone, { id });
    else log.warn('security answer not delivered', { id });
  });
  return 'sent';
}

/** The peer call "security.answer", on the PC that asked. */
export function answerFromPeer(
  { pcs, security }: Pick<Services, 'pcs' | 'security'>,
  params: unknown,
  deviceId: string,
): Ok {
  if (!pcs.isOwnPc(deviceId)) {
    throw new OstrelError('forbidden', "Security requests are answered only from the person's own PCs.");
  }
  const { id, answer, by, said } = asObject(params);
  const choice = requestChoices.find((option) => option === answer);
  if (typeof id !== 'string' || !id || id.length > maxIdLength || !choice) {
    throwBadRequest('An answer names its request and one of its options.');
  }
  security.answer(id, choice, { by: asText(by) || undefined, said: asText(said) });
  return { ok: true };
}
