import { errorData } from '../../../common/error-data.ts';
import { type ErrorCode, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { Ok } from '../../../common/methods/method.ts';
import { type RequestChoice, requestChoices } from '../../../common/records/security-request.ts';
import type { Services } from '../../services.ts';
import { callingPersonId } from '../../visibility/caller.ts';

const timeoutMs = 15_000;
const maxIdLength = 100;
/** How a call fails that the other PC did not answer. */
const unheard: ErrorCode[] = ['unavailable', 'timeout', 'unknown_effect'];

export interface Said {
  choice: RequestChoice;
  /** What the person wrote with it. */
  said?: string;
}

/** Gives an answer to the person's other PCs, of which one asked. False when none of them waits for it any more. */
export async function answerOnOwnPcs(
  { devices, pcs, log }: Pick<Services, 'log' | 'pcs' | 'devices'>,
  id: string,
  { choice: answer, said }: Said,
): Promise<boolean> {
  const own = pcs.own().map((pc) => pc.id);
  const online = own.filter((pc) => devices.isOnline(pc));
  const by = callingPersonId();
  const calls = online.map((pc) => devices.call(pc, 'security.answer', { id, answer, by, said }, { timeoutMs }));
  try {
    await Promise.any(calls);
    return true;
  } catch (error) {
    const others = (error as AggregateError).errors.filter((one) => errorData(one).code !== 'not_found');
    // A PC that is offline may be the one that asked.
    if (others.length === 0 && online.length === own.length) return false;
    log.warn('security answer not delivered', { id });
    const refusal = others.find((one) => !unheard.includes(errorData(one).code));
    if (refusal) throw refusal;
    const text = 'The PC that asked is not reachable right now; this request waits until it is back.';
    throw new OstrelError('unavailable', text);
  }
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
