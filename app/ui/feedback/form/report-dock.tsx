import { reportLimits } from '../../../../common/feedback/feedback-report.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { pickFiles } from '../../controls/pick-files.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { CancelSpeech, FieldDictation } from '../../voice/dictation/dictation-button.tsx';
import { speechInto } from '../../voice/voice-state.ts';
import { feedbackReceiver } from '../feedback-receiver.ts';
import { inboxOpen, useReceivesFeedback } from '../inbox/inbox-open.ts';
import { type FeedbackDraft, hasFeedback, hasPictureRoom, sendingDraft } from '../report/feedback-draft.ts';
import { sendingProblem } from '../sending/send-sealed-report.ts';
import { feedbackSpeech } from '../talk/feedback-speech.ts';
import { addToFeedback } from './add-files.ts';
import { AttachedFiles } from './attached-files.tsx';
import { FeedbackText } from './feedback-text.tsx';
import { closeFeedbackForm } from './open-feedback.ts';
import { PrivacyNote } from './privacy-note.tsx';
import { ToolsRow } from './tools-row.tsx';
import type { useSendFeedback } from './use-send-feedback.ts';

type ReportDockProps = { draft: FeedbackDraft } & Omit<ReturnType<typeof useSendFeedback>, 'waiting'>;

/** The panel at the foot of the form: what goes along, the text, and the way out. */
export function ReportDock({ draft, message, setMessage, send }: ReportDockProps) {
  const busy = sendingDraft.value !== null;
  const talking = speechInto(feedbackSpeech.key) !== undefined;
  const never = sendingProblem(feedbackReceiver());
  const canSend = !never && (talking || hasFeedback(draft));
  const hasRoom = hasPictureRoom(draft) || draft.files.length < reportLimits.files;
  const compact = compactLayout.value;
  const text = <FeedbackText text={draft.text} disabled={busy} onSend={() => canSend && send()} />;

  const problem = message || never;
  const problemLine = problem && (
    <small role="alert" class="toned tone-error" title={problem}>
      {problem}
    </small>
  );
  // Files take the room beside the tools.
  const problemAtFoot = compact || draft.files.length > 0;

  async function add(): Promise<void> {
    setMessage(await addToFeedback(await pickFiles({ multiple: true })));
  }

  return (
    <section class="feedback-dock" aria-label="Feedback">
      <div class="line wrap">
        <ToolsRow draft={draft} />
        <AttachedFiles draft={draft} busy={busy} />
        {!problemAtFoot && problemLine}
        <InboxButton />
      </div>
      {compact && text}
      <div class="line">
        <IconButton
          icon="arrow-down"
          label="Close – your draft stays"
          title="Close (Esc) – your draft stays"
          onClick={closeFeedbackForm}
        />
        {talking ? (
          <CancelSpeech draftKey={feedbackSpeech.key} />
        ) : (
          <IconButton
            icon="plus"
            label="Add photo or file – a screenshot, a photo or any file (files up to 400 KB together)"
            disabled={busy || !hasRoom}
            onClick={add}
          />
        )}
        {compact ? <span class="grow" /> : text}
        <FieldDictation field={feedbackSpeech} size="small" disabled={busy} />
        <Button large variant="primary" busy={busy} disabled={!canSend} onClick={send}>
          {busy ? 'Sending…' : 'Send'}
        </Button>
      </div>
      {problemAtFoot && problem ? problemLine : <PrivacyNote />}
    </section>
  );
}

/** From the form to what others wrote, on the maker's own PCs. */
function InboxButton() {
  if (!useReceivesFeedback()) return null;

  function open(): void {
    closeFeedbackForm();
    inboxOpen.value = true;
  }

  return <Button onClick={open}>Inbox</Button>;
}
