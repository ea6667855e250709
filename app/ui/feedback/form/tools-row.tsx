import { Button, IconButton } from '../../controls/button.tsx';
import { Check } from '../../controls/choices/checkbox.tsx';
import {
  changeFeedback,
  type FeedbackDraft,
  hasPictureRoom,
  sendingDraft,
  sendsShot,
} from '../report/feedback-draft.ts';
import { changeMarks, pictureOnStage, stageIsOff } from './stage.tsx';

/** Which pictures go with the report, and which of them is being painted. */
export function ToolsRow({ draft }: { draft: FeedbackDraft }) {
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
