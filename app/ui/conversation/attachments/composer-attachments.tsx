import { useEffect, useState } from 'preact/hooks';
import type { Attachment } from '../../../../common/records/message.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { IconButton } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../controls/icon.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { heldRecordingId, isStored } from '../../data/files/held-recording.ts';
import type { RunningUpload } from '../../data/files/running-uploads.ts';
import { useFileUrl } from '../../data/files/use-file-url.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isAudioAttachment } from './attachment-kinds.ts';
import { ChipFrame, ChipText, FileChip } from './file-chip.tsx';
import { playingAudio, stopAudio, toggleAudio } from './playing-audio.ts';
import { useMediaFacts } from './use-media-facts.ts';

interface ComposerAttachmentsProps {
  attachments: readonly Attachment[];
  uploading?: readonly RunningUpload[];
  onRemove(file: Attachment): void;
  /** Puts the words of a dictation in its place. */
  onTranscribe?(recording: Attachment): Promise<unknown>;
}

export function ComposerAttachments(props: ComposerAttachmentsProps) {
  const { attachments, uploading = [], onRemove, onTranscribe } = props;
  const factsOf = useMediaFacts(attachments.filter(isStored).map(({ fileId }) => fileId));
  const linked = rpc.status.value === 'open';
  if (attachments.length + uploading.length === 0) return null;
  return (
    <div class="file-chips">
      {attachments.map((file) => {
        const chip = { key: file.fileId + file.name, attachment: file, onRemove: () => void remove(file, onRemove) };
        const isSound = isAudioAttachment(file, factsOf(file.fileId)?.kind);
        return isSound ? <ComposerAudioChip {...chip} onTranscribe={onTranscribe} /> : <FileChip {...chip} />;
      })}
      {uploading.map(({ name, stop }, index) => (
        <ChipFrame key={index} name={name} removeLabel={`Stop uploading ${name}`} onRemove={stop}>
          <span aria-busy="true">
            {linked ? <Spinner size={16} /> : <Icon name="clock" size={16} />}
            <ChipText name={name} note={linked ? undefined : 'waiting'} />
          </span>
        </ChipFrame>
      ))}
    </div>
  );
}

async function remove(file: Attachment, onRemove: (file: Attachment) => void): Promise<void> {
  onRemove(file);
  const held = heldRecordingId(file.fileId);
  if (held) await (await import('../../voice/takes/page-takes.ts')).heldRecordings.drop(held);
}

interface ComposerAudioChipProps {
  attachment: Attachment;
  onRemove(): void;
  onTranscribe?(recording: Attachment): Promise<unknown>;
}

function ComposerAudioChip({ attachment, onRemove, onTranscribe }: ComposerAudioChipProps) {
  const { fileId, name, size } = attachment;
  const url = useSoundUrl(fileId);
  const playing = playingAudio.value === fileId;
  const [busy, run] = useBusyAction();
  useEffect(() => () => stopAudio(fileId), [fileId]);
  return (
    <ChipFrame name={name} onRemove={onRemove}>
      <button type="button" class="touch-target" disabled={!url} onClick={() => url && toggleAudio(fileId, url)}>
        <Icon name={playing ? 'stop' : 'play'} size={16} title={playing ? 'Stop playing' : 'Play'} />
        <ChipText name={name} note={byteSizeText(size)} />
      </button>
      {onTranscribe && /^Dictation /.test(name) && (
        <IconButton
          icon="arrow-clockwise"
          iconSize={14}
          size="small"
          label={busy ? 'Transcribing' : 'Transcribe again'}
          busy={busy}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => run(() => onTranscribe(attachment), 'Dictation not transcribed')}
        />
      )}
    </ChipFrame>
  );
}

/** A recording that the runtime does not have yet plays from this browser. */
function useSoundUrl(fileId: string): string | undefined {
  const held = heldRecordingId(fileId);
  const { url } = useFileUrl(held ? undefined : fileId);
  const [heldUrl, setHeldUrl] = useState<string>();
  useEffect(() => {
    if (!held) return;
    void import('../../voice/takes/page-takes.ts')
      .then(({ heldRecordings }) => heldRecordings.url(held))
      .then(setHeldUrl, () => {});
  }, [held]);
  return held ? heldUrl : url;
}
