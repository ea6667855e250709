import { useLayoutEffect, useRef } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { reportLimits } from '../../../../common/feedback/feedback-report.ts';
import { newId } from '../../../../common/ids.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { RemovableChip } from '../../controls/chip.tsx';
import { Check, Checkbox } from '../../controls/choices/checkbox.tsx';
import { useAutosize } from '../../controls/hooks/use-autosize.ts';
import { pickFiles } from '../../controls/pick-files.ts';
import { base64Of } from '../../data/files/base64.ts';
import { maxUploadBytes } from '../../data/files/upload-file.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { CancelSpeech, FieldDictation } from '../../voice/dictation/dictation-button.tsx';
import { speechInto } from '../../voice/voice-state.ts';
import { feedbackReceiver } from '../feedback-receiver.ts';
import { inboxOpen, useReceivesFeedback } from '../inbox/inbox-open.ts';
import {
  changeFeedback,
  type FeedbackDraft,
  feedbackDraft,
  fileBytes,
  hasFeedback,
  hasPictureRoom,
  sendingDraft,
  sendsShot,
} from '../report/feedback-draft.ts';
import { drawn } from '../report/fit-image.ts';
import { fittedSize } from '../report/picture-size.ts';
import { sendingProblem } from '../sending/send-sealed-report.ts';
import { feedbackSpeech } from '../talk/feedback-speech.ts';
import { closeFeedbackForm } from './open-feedback.ts';
import { PrivacyNote } from './privacy-note.tsx';
import { changeMarks, pictureOnStage, stageIsOff } from './stage.tsx';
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

/** Which pictures go with the report, and which of them is being painted. */
function ToolsRow({ draft }: { draft: FeedbackDraft }) {
  const { photos, onStage } = draft;
  const busy = sendingDraft.value !== null;

  function remove(id: string): void {
    changeFeedback({ photos: photos.filter((photo) => photo.id !== id), onStage: onStage === id ? null : onStage });
  }

  return (
    <>
      <ScreenshotChip draft={draft} busy={busy} />
      {photos.map(({ id, src }, index) => (
        <span key={id} class="photo">
          <button
            type="button"
            class="touch-target"
            aria-label={`Photo ${index + 1} – paint over it`}
            title="A screenshot or a photo."
            aria-pressed={onStage === id}
            onClick={() => changeFeedback({ onStage: id })}
          >
            <img src={src} alt="" />
          </button>
          <IconButton
            icon="x"
            iconSize={12}
            size="small"
            label={`Remove photo ${index + 1}`}
            title="Remove"
            disabled={busy}
            onClick={() => remove(id)}
          />
        </span>
      ))}
      <Button
        variant="ghost"
        icon="arrow-counter-clockwise"
        disabled={busy || stageIsOff(draft) || !pictureOnStage(draft)?.marks.length}
        onClick={() => changeMarks(draft, (marks) => marks.slice(0, -1))}
      >
        Undo
      </Button>
    </>
  );
}

function ScreenshotChip({ draft, busy }: { draft: FeedbackDraft; busy: boolean }) {
  const { shot, withShot, onStage } = draft;
  const noRoom = !withShot && !hasPictureRoom(draft);
  return (
    <span class="screenshot" title={screenshotHint(shot !== null, noRoom)}>
      <Check
        label="Send the screenshot"
        checked={sendsShot(draft)}
        disabled={shot === null || busy || noRoom}
        onChange={(on) => changeFeedback({ withShot: on })}
      />
      <button
        type="button"
        class="touch-target"
        disabled={shot === null}
        aria-pressed={shot !== null && onStage === null}
        onClick={() => changeFeedback({ onStage: null })}
      >
        Screenshot
      </button>
    </span>
  );
}

function screenshotHint(taken: boolean, noRoom: boolean): string {
  if (!taken) return 'The window could not be captured.';
  return noRoom
    ? 'A report carries at most 6 images – remove a photo to send the screenshot.'
    : 'Paint over anything private.';
}

interface FeedbackTextProps {
  text: string;
  disabled: boolean;
  onSend(): void;
}

function FeedbackText({ text, disabled, onSend }: FeedbackTextProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  useAutosize(field, [text]);
  useLayoutEffect(() => field.current?.setSelectionRange(text.length, text.length), []);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    onSend();
  }

  return (
    <textarea
      ref={field}
      class="input"
      rows={1}
      autofocus={!compactLayout.value}
      aria-label="Your feedback"
      placeholder="What happened, or what would you like?"
      disabled={disabled}
      value={text}
      onInput={(event) => changeFeedback({ text: event.currentTarget.value })}
      onKeyDown={onKeyDown}
    />
  );
}

function AttachedFiles({ draft, busy }: { draft: FeedbackDraft; busy: boolean }) {
  const { files, diagnostics, withDiagnostics } = draft;
  return (
    <>
      {files.map(({ id, name, size }) => (
        <span key={id} title={`${name} · ${byteSizeText(size)} – sent as it is. Secrets in it are not masked.`}>
          <RemovableChip
            icon="paperclip"
            removeLabel={`Remove ${name}`}
            disabled={busy}
            onRemove={() => changeFeedback({ files: files.filter((file) => file.id !== id) })}
          >
            {name} <span class="count">{byteSizeText(size)}</span>
          </RemovableChip>
        </span>
      ))}
      {diagnostics && (
        <span title={firstChars(diagnostics, 600)}>
          <Checkbox
            label="Crash report attached"
            checked={withDiagnostics}
            disabled={busy}
            onChange={(on) => changeFeedback({ withDiagnostics: on })}
          />
        </span>
      )}
    </>
  );
}

/** Pictures join as photos, all else as files. Gives the reasons why something was left out. */
async function addToFeedback(chosen: readonly File[]): Promise<string> {
  const problems: string[] = [];
  for (const file of chosen) {
    const problem = isPictureFile(file) ? await addPicture(file) : await addFile(file);
    if (problem) problems.push(problem);
  }
  return [...new Set(problems)].join(' ');
}

async function addPicture(file: File): Promise<string | undefined> {
  if (!hasPictureRoom(feedbackDraft.peek())) return 'A report carries at most 6 images.';
  const src = await imageFileToDataUrl(file).catch(() => undefined);
  if (!src) return addFile(file);
  const photo = { id: newId('photo'), src, marks: [] };
  changeFeedback({ photos: [...feedbackDraft.peek().photos, photo], onStage: photo.id });
  return undefined;
}

async function addFile(file: File): Promise<string | undefined> {
  const draft = feedbackDraft.peek();
  if (draft.files.length >= reportLimits.files) return 'A report carries at most 4 files.';
  if (fileBytes(draft) + file.size > reportLimits.fileBytes)
    return `${file.name} is too large: files up to 400 KB together.`;
  if (file.size === 0) return `${file.name} is empty.`;
  try {
    const { name, type, size } = file;
    const added = {
      id: newId('file'),
      name: name || 'file',
      mime: type || 'application/octet-stream',
      base64: await base64Of(file),
      size,
    };
    changeFeedback({ files: [...feedbackDraft.peek().files, added] });
    return undefined;
  } catch (error) {
    return errorText(error);
  }
}

const unreadable = 'This image could not be opened. Try a PNG or JPEG.';

function isPictureFile({ type, name }: File): boolean {
  const kinds = 'png|jpe?g|webp|gif|bmp|avif|heic|heif';
  return type ? new RegExp(`^image/(${kinds})$`, 'i').test(type) : new RegExp(`\\.(${kinds})$`, 'i').test(name);
}

/** A picked picture as a data address, no larger than a report needs. */
async function imageFileToDataUrl(file: File): Promise<string> {
  if (file.size > maxUploadBytes) throw new Error(`${file.name} is larger than 20 MB.`);
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error(unreadable);
  });
  try {
    const isPng = /png$/i.test(file.type || file.name);
    return drawn(picture, fittedSize(picture)).toDataURL(isPng ? 'image/png' : 'image/jpeg', 0.9);
  } finally {
    picture.close();
  }
}
