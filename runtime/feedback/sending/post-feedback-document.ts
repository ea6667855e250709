import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { createReportDocument } from '../../../common/feedback/create-report-document.ts';
import { isReportId, reportLifeMs, reportLimits } from '../../../common/feedback/feedback-report.ts';
import type { Receiver } from '../../../common/feedback/receiver.ts';
import type { Services } from '../../services.ts';
import { postJson } from './cloud-request.ts';

export const tooLargeText = 'This report is too large to send.';

type Reason = 'offline' | 'timeout' | 'server' | 'refused' | 'not_set_up';

const worthARetry: unknown[] = ['offline', 'timeout', 'server'] satisfies Reason[];

/** Puts a sealed report into the maker's store. A report that is there already counts as delivered. */
export async function postFeedbackDocument(
  { clock, outside }: Pick<Services, 'clock' | 'outside'>,
  receiver: Receiver,
  id: string,
  sealed: Uint8Array,
): Promise<void> {
  if (!isReportId(id)) throwBadRequest('Invalid feedback id.');
  if (sealed.length > reportLimits.sealedBytes) throwBadRequest(tooLargeText);
  const letter = { id, sealed: Buffer.from(sealed).toString('base64'), expiresAt: clock.now() + reportLifeMs };
  const post = async (address: string, json: string) => {
    const { status } = await postJson(address, json).catch((error) => {
      throw notNow(['TimeoutError', 'AbortError'].includes(error?.name) ? 'timeout' : 'offline');
    });
    return status;
  };
  const { answer, status } = await createReportDocument(receiver, letter, post, outside.addresses.documentStore);
  if (answer === 'refused') throw notSent('refused', 'The feedback mailbox refused this report.', status);
  if (answer === 'trouble') throw notNow('server', status);
}

export function isRetryableSend(error: unknown): boolean {
  return error instanceof OstrelError && worthARetry.includes(error.details?.reason);
}

export function notSent(reason: Reason, message: string, status?: number): OstrelError {
  return new OstrelError('unavailable', message, { details: status === undefined ? { reason } : { reason, status } });
}

function notNow(reason: Reason, status?: number): OstrelError {
  return notSent(reason, 'Feedback could not be sent right now; try again later.', status);
}
