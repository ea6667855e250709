import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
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
    if (!(await finishTalk())) return;
    const draft = feedbackDraft.peek();
    if (sendingDraft.peek() || !hasFeedback(draft)) return;
    setMessage('');
    sendingDraft.value = draft;
    try {
      const report = await buildPageReport(draft);
      await feedbackOutbox.put(report);
      const { diagnostics } = feedbackDraft.peek();
      const crashedMeanwhile = diagnostics !== draft.diagnostics;
      feedbackDraft.value = crashedMeanwhile ? { ...emptyFeedbackDraft, diagnostics } : emptyFeedbackDraft;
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

/** The control that had the focus before the form may be gone. */
function focusKey(): void {
  if (document.activeElement === document.body) {
    document.querySelector<HTMLElement>('[data-cell="feedback"] button')?.focus();
  }
}
