import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import type { Ok } from '../../../common/methods/method.ts';
import { approvalChoices } from '../../../common/records/security-request.ts';
import type { Services } from '../../services.ts';

const maxIdLength = 100;

/** The peer call "security.answer", on the PC that asked. */
export function answerFromPeer({ pcs, security }: Services, params: unknown, deviceId: string): Ok {
  if (!pcs.isOwn(deviceId)) {
    throw new OstrelError('forbidden', "Security requests are answered only from the person's own PCs.");
  }
  const { id, answer } = asObject(params);
  const choice = approvalChoices.find((option) => option === answer);
  if (typeof id !== 'string' || !id || id.length > maxIdLength || !choice) {
    throwBadRequest('An answer names its request and one of its options.');
  }
  security.answer(id, choice);
  return { ok: true };
}
