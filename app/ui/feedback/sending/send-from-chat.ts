import { reportLimits } from '../../../../common/feedback/feedback-report.ts';
import { tooLongText } from '../../../../common/text/too-long.ts';
import { showToast, toastError } from '../../controls/notices/toasts.ts';
import { savedOfflineText } from '../form/saved-offline-text.ts';
import { buildQuickReport } from '../report/queued-report.ts';
import { deliverSoon, feedbackOutbox, showFeedbackSent } from './feedback-outbox.ts';

const heldMs = 6000;

/** False when the report was refused: its words are still the person's to keep. */
export async function sendFeedbackFromChat(text: string, conversationId: string): Promise<boolean> {
  const tooLong = tooLongText(text.trim(), reportLimits.textChars);
  if (tooLong) {
    showToast({ title: `This feedback is ${tooLong}`, tone: 'error' });
    return false;
  }
  const report = buildQuickReport(text, { view: 'chat', conversationId });
  await feedbackOutbox.put(report);
  const outcome = await deliverSoon(report);
  if (outcome.kind === 'sent') showFeedbackSent(report);
  if (outcome.kind === 'held') showToast({ title: 'Feedback waits', body: savedOfflineText() }, heldMs);
  if (outcome.kind !== 'refused') return true;
  await feedbackOutbox.dropRefused(report.clientId);
  toastError(outcome.error, 'Feedback could not be sent');
  return false;
}
