import { errorText } from '../../../../common/errors.ts';
import { reportNumber } from '../../../../common/feedback/feedback-report.ts';
import type { ReportContext } from '../../../../common/methods/feedback.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { feedbackReceiver } from '../feedback-receiver.ts';
import { feedbackDraft, isEmptyFeedback, sendingDraft } from '../report/feedback-draft.ts';
import { type QueuedReport, reportToDraft } from '../report/queued-report.ts';
import { type DeliveryOutcome, ReportOutbox } from './report-outbox.ts';
import { sendSealedReport } from './send-sealed-report.ts';

const contextLimitMs = 1500;
const patienceMs = 15_000;
const sentMs = 4000;
const errorMs = 10_000;

export const feedbackOutbox = new ReportOutbox(async (report) =>
  sendSealedReport(report, feedbackReceiver(), await reportContext(report.text)),
);

/** Only the runtime knows the stored secrets, which it masks in the text. The report goes out without it too. */
async function reportContext(text: string): Promise<ReportContext | undefined> {
  if (!rpc.isOpen || !canCall('feedback.context')) return undefined;
  return rpc.call('feedback.context', { text }, contextLimitMs).catch(() => undefined);
}

/** When the answer takes long, the report counts as held, and the person is told later. */
export async function deliverSoon(report: QueuedReport): Promise<DeliveryOutcome> {
  const delivery = feedbackOutbox.deliver(report);
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, patienceMs));
  const outcome = await Promise.race([delivery, late]);
  if (!outcome) void delivery.then((later) => showDeliveryOutcome(later, report));
  return outcome ?? { kind: 'held' };
}

/** For a delivery that nobody waits for. */
export async function showDeliveryOutcome(outcome: DeliveryOutcome, report: QueuedReport): Promise<void> {
  if (outcome.kind === 'sent') showFeedbackSent(report);
  if (outcome.kind !== 'refused') return;
  const place = (await returnRefused())
    ? 'It is back in the feedback form.'
    : 'It comes back when the feedback form is empty.';
  const body = `${errorText(outcome.error)} ${place}`;
  showToast({ title: 'Feedback was not accepted', body, tone: 'error' }, errorMs);
}

export function showFeedbackSent({ clientId }: QueuedReport): void {
  showToast({ title: `Feedback sent · No. ${reportNumber(clientId)}` }, sentMs);
}

/** Puts the oldest refused report back into the form, unless the form holds other work. */
export async function returnRefused(): Promise<boolean> {
  const report = await feedbackOutbox.oldestRefused();
  if (!report || sendingDraft.peek() || !isEmptyFeedback(feedbackDraft.peek())) return false;
  feedbackDraft.value = reportToDraft(report);
  await feedbackOutbox.saveDraft(feedbackDraft.peek());
  await feedbackOutbox.dropRefused(report.clientId);
  return true;
}
