import { desktopApi } from '../../foundation/hosts.ts';
import { feedbackFormOpen } from '../../foundation/page-signals.ts';
import { requestScreenshot } from '../../phone/ask-host.ts';
import { changeFeedback, type FeedbackDraft, feedbackDraft, isEmptyFeedback } from '../report/feedback-draft.ts';
import { currentPlace } from '../report/queued-report.ts';
import { drawPage } from '../screenshot/draw-page.ts';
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

const longestShotMs = 3000;

/** What the window shows, as a data address; null when it cannot be captured. */
async function takeScreenshot(): Promise<string | null> {
  const shot = desktopApi?.capture
    ? desktopApi.capture.window()
    : requestScreenshot().then((taken) => taken ?? drawPage());
  const late = new Promise<null>((resolve) => setTimeout(resolve, longestShotMs, null));
  return Promise.race([shot, late]).catch(() => null);
}
