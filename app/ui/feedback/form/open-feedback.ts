import { feedbackFormOpen } from '../../foundation/page-signals.ts';
import { changeFeedback, type FeedbackDraft, feedbackDraft, isEmptyFeedback } from '../report/feedback-draft.ts';
import { currentPlace } from '../report/queued-report.ts';
import { takeScreenshot } from '../screenshot/take-screenshot.ts';
import { startReportOutbox } from '../sending/start-report-outbox.ts';

let beginning: Promise<void> | undefined;

/** Remembers how the page looks now, unless the form holds earlier work. */
export function beginFeedback(): Promise<void> {
  beginning ??= begin().finally(() => (beginning = undefined));
  return beginning;
}

async function begin(): Promise<void> {
  await startReportOutbox();
  if (feedbackFormOpen.peek() || !isEmptyFeedback(feedbackDraft.peek())) return;
  const shot = await takeScreenshot();
  if (isEmptyFeedback(feedbackDraft.peek())) {
    changeFeedback({ where: currentPlace(), shot, withShot: true, onStage: null });
  }
}

/** `further` joins the draft. */
export async function openFeedbackForm(further: Partial<FeedbackDraft> = {}): Promise<void> {
  await beginFeedback();
  changeFeedback(further);
  feedbackFormOpen.value = true;
}

export function toggleFeedbackForm(): void {
  if (feedbackFormOpen.peek()) closeFeedbackForm();
  else void openFeedbackForm();
}

export function closeFeedbackForm(): void {
  feedbackFormOpen.value = false;
}
