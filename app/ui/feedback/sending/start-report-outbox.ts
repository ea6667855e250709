import { listen } from '../../controls/listen.ts';
import { feedbackFormOpen } from '../../foundation/page-signals.ts';
import { feedbackDraft, isEmptyFeedback } from '../report/feedback-draft.ts';
import { feedbackOutbox, returnRefused, showDeliveryOutcome } from './feedback-outbox.ts';

const saveDelayMs = 400;

let started: Promise<void> | undefined;

/** Takes up what an earlier page left behind: the form first, since a refused report joins it. Once for each page. */
export function startReportOutbox(): Promise<void> {
  started ??= start();
  return started;
}

async function start(): Promise<void> {
  const saved = await feedbackOutbox.loadDraft();
  if (saved && isEmptyFeedback(feedbackDraft.peek())) feedbackDraft.value = saved;
  keepDraftSaved();
  void feedbackOutbox.start(showDeliveryOutcome);
  feedbackFormOpen.subscribe((open) => void (open || returnRefused()));
}

function keepDraftSaved(): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const save = () => {
    if (timer) void feedbackOutbox.saveDraft(feedbackDraft.peek());
    clearTimeout(timer);
    timer = undefined;
  };
  feedbackDraft.subscribe(() => {
    clearTimeout(timer);
    timer = setTimeout(save, saveDelayMs);
  });
  listen(window, 'pagehide', save);
}
