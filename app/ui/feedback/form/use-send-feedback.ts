import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { reportLimits } from '../../../../common/feedback/feedback-report.ts';
import {
  emptyFeedbackDraft,
  type FeedbackDraft,
  feedbackDraft,
  hasFeedback,
  sendingDraft,
} from '../report/feedback-draft.ts';
import { buildPageReport, type QueuedReport } from '../report/queued-report.ts';
import {
  deliverSoon,
  feedbackOutbox,
  returnRefused,
  showDeliveryOutcome,
  showFeedbackSent,
} from '../sending/feedback-outbox.ts';
import type { DeliveryOutcome } from '../sending/report-outbox.ts';
import { finishTalk } from '../talk/feedback-talk.ts';
import { closeFeedbackForm } from './open-feedback.ts';

/** Sends what the form holds. `waiting` is what is kept for a better connection. */
export function useSendFeedback() {
  const [message, setMessage] = useState('');
  const [waiting, setWaiting] = useState<FeedbackDraft>();
  const shown = useRef(true);
  useEffect(() => () => void (shown.current = false), []);

  async function send(): Promise<void> {
    if (sendingDraft.peek()) return;
    const { text: read } = feedbackDraft.peek();
    if (!(await finishTalk())) return;
    const draft = feedbackDraft.peek();
    if (sendingDraft.peek() || !hasFeedback(draft)) return;
    const problem = textProblem(draft.text, read);
    setMessage(problem);
    if (problem) return;
    sendingDraft.value = draft;
    try {
      const report = await buildPageReport(draft);
      await feedbackOutbox.put(report);
      feedbackDraft.value = addedSince(draft);
      await feedbackOutbox.saveDraft(feedbackDraft.peek());
      const outcome = await deliverSoon(report);
      sendingDraft.value = null;
      if (outcome.kind === 'held' && shown.current) setWaiting(draft);
      else await take(outcome, report);
    } catch (error) {
      setMessage(errorText(error));
    } finally {
      sendingDraft.value = null;
    }
  }

  async function take(outcome: DeliveryOutcome, report: QueuedReport): Promise<void> {
    if (!shown.current) return showDeliveryOutcome(outcome, report);
    if (outcome.kind === 'refused') {
      await returnRefused();
      return setMessage(errorText(outcome.error));
    }
    closeFeedbackForm();
    showFeedbackSent(report);
    requestAnimationFrame(focusKey);
  }

  return { message, setMessage, waiting, send };
}

/** Why it cannot go yet. What was heard may hold more than the person meant to say, so they read it first. */
function textProblem(text: string, read: string): string {
  if (text !== read) return 'Read what was heard, then send it.';
  const most = reportLimits.textChars;
  return text.trim().length > most ? `A report holds at most ${most.toLocaleString('en')} characters.` : '';
}

/** Words that came while the draft was being sent, or a crash. */
function addedSince(draft: FeedbackDraft): FeedbackDraft {
  const { text, diagnostics } = feedbackDraft.peek();
  const words = text.slice(draft.text.length).trimStart();
  const crash = diagnostics === draft.diagnostics ? undefined : diagnostics;
  return { ...emptyFeedbackDraft, text: words, dictated: words !== '', diagnostics: crash };
}

/** The control that had the focus before the form may be gone. */
function focusKey(): void {
  if (document.activeElement === document.body) {
    document.querySelector<HTMLElement>('[data-cell="feedback"] button')?.focus();
  }
}
