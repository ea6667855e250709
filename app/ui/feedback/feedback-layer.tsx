import { useEffect } from 'preact/hooks';
import { asText } from '../../../common/json.ts';
import { setDialogSlot } from '../controls/layers/dialog-slot.tsx';
import { lazyView } from '../controls/lazy.tsx';
import { together } from '../controls/listen.ts';
import { desktopApi } from '../foundation/hosts.ts';
import { compactLayout } from '../foundation/layout.ts';
import { forgetNative, onNative } from '../foundation/link/native/native-port.ts';
import { FeedbackForm } from './form/feedback-form.tsx';
import { openFeedbackForm } from './form/open-feedback.ts';
import { PrivacyDialog } from './form/privacy-dialog.tsx';
import { inboxOpen } from './inbox/inbox-open.ts';
import { FeedbackKey } from './key/feedback-key.tsx';
import { feedbackPress, heldKey } from './key/feedback-press.ts';
import { startReportOutbox } from './sending/start-report-outbox.ts';

const TalkOverlay = lazyView(async () => (await import('./talk/talk-overlay.tsx')).TalkOverlay);
const LazyInbox = lazyView(async () => (await import('./inbox/inbox-dialog.tsx')).InboxDialog);

/** What opens or sends by a press is fetched before it: a report is often about a runtime that no longer answers. */
async function fetchEarly(): Promise<void> {
  const code = [import('./form/open-feedback.ts'), import('./sending/send-from-chat.ts')];
  await Promise.allSettled(code);
}

/** All of the feedback that is there once in the page. */
export function FeedbackLayer() {
  useEffect(() => {
    void fetchEarly();
    void startReportOutbox();
    return together(
      onNative('crash', ({ text }) => reportCrash(asText(text))),
      desktopApi?.onFeedbackKey?.((phase) => (phase === 'up' ? feedbackPress.up() : feedbackPress.down(headerKey()))),
      setDialogSlot({
        place: () => headerKey()?.getBoundingClientRect(),
        render: () => <FeedbackKey iconSize={compactLayout.value ? 20 : undefined} />,
      }),
    );
  }, []);
  return (
    <>
      <FeedbackForm />
      <PrivacyDialog />
      {heldKey.value && <TalkOverlay anchor={heldKey.value} />}
      {inboxOpen.value && <LazyInbox />}
    </>
  );
}

/** The phone's host keeps a crash until the page has taken it. */
function reportCrash(text: string): void {
  forgetNative('crash');
  if (text.trim()) void openFeedbackForm({ diagnostics: text, withDiagnostics: true });
}

function headerKey(): HTMLElement | null {
  const keys = document.querySelectorAll<HTMLElement>('[data-cell="feedback"] > button');
  return [...keys].find((key) => key.getBoundingClientRect().width > 0) ?? null;
}
