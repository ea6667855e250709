import { useEffect } from 'preact/hooks';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogSlot } from '../../controls/layers/dialog-slot.tsx';
import { feedbackFormOpen } from '../../foundation/page-signals.ts';
import { feedbackDraft, sendingDraft } from '../report/feedback-draft.ts';
import { finishTalk } from '../talk/feedback-talk.ts';
import { ReportDock } from './report-dock.tsx';
import { Stage } from './stage.tsx';
import { useSendFeedback } from './use-send-feedback.ts';
import './feedback-form.css';
import { Button, IconButton } from '../../controls/button.tsx';
import { closeFeedbackForm } from './open-feedback.ts';
import { savedOfflineText } from './saved-offline-text.ts';

/** What the person says about the app, over a picture of what they saw. */
export function FeedbackForm() {
  return (
    <Dialog open={feedbackFormOpen.value} label="Feedback" class="feedback-form" onClose={closeFeedbackForm}>
      <FormContent />
      <DialogSlot anywhere />
    </Dialog>
  );
}

function FormContent() {
  const sending = useSendFeedback();
  // Nothing would show that the microphone still listens. What was said joins the draft.
  useEffect(() => () => void finishTalk(), []);
  const { waiting } = sending;
  const draft = sendingDraft.value ?? feedbackDraft.value;
  return (
    <>
      <Stage draft={waiting ?? draft} still={waiting !== undefined || sendingDraft.value !== null} />
      {waiting ? <WaitingDock /> : <ReportDock draft={draft} {...sending} />}
    </>
  );
}

/** The report is written, and there is no connection. */
function WaitingDock() {
  return (
    <section class="feedback-dock" aria-label="Feedback">
      <div class="line">
        <IconButton
          icon="arrow-down"
          label="Close – your report is kept"
          title="Close (Esc) – your report is kept"
          onClick={closeFeedbackForm}
        />
        <p class="grow" role="status">
          {savedOfflineText()}
        </p>
        <Button large variant="primary" autofocus onClick={closeFeedbackForm}>
          Close
        </Button>
      </div>
    </section>
  );
}
