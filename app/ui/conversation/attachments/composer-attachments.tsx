import { useEffect } from 'preact/hooks';
import type { Attachment } from '../../../../common/records/message.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { Icon } from '../../controls/icon.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { useFileUrl } from '../../data/files/use-file-url.ts';
import { ChipFrame, ChipText, FileChip } from './file-chip.tsx';
import { isAudioAttachment } from './media-facts.ts';
import { playingAudio, stopAudio, toggleAudio } from './playing-audio.ts';
import { useMediaFacts } from './use-media-facts.ts';

interface ComposerAttachmentsProps {
  attachments: readonly Attachment[];
  /** The names of the files still on their way. */
  uploading?: readonly string[];
  onRemove(fileId: string): void;
}

export function ComposerAttachments({ attachments, uploading = [], onRemove }: ComposerAttachmentsProps) {
  const factsOf = useMediaFacts(attachments.map(({ fileId }) => fileId));
  if (attachments.length + uploading.length === 0) return null;
  return (
    <div class="file-chips">
      {attachments.map((file) => {
        const View = isAudioAttachment(file, factsOf(file.fileId)?.kind) ? ComposerAudioChip : FileChip;
        return <View key={file.fileId} attachment={file} onRemove={() => onRemove(file.fileId)} />;
      })}
      {uploading.map((name, index) => (
        <ChipFrame key={index} name={name}>
          <span aria-busy="true">
            <Spinner size={16} />
            <ChipText name={name} />
          </span>
        </ChipFrame>
      ))}
    </div>
  );
}

function ComposerAudioChip({
  attachment: { fileId, name, size },
  onRemove,
}: {
  attachment: Attachment;
  onRemove(): void;
}) {
  const { url } = useFileUrl(fileId);
  const playing = playingAudio.value === fileId;
  useEffect(() => () => stopAudio(fileId), [fileId]);
  return (
    <ChipFrame name={name} onRemove={onRemove}>
      <button type="button" class="touch-target" disabled={!url} onClick={() => url && toggleAudio(fileId, url)}>
        <Icon name={playing ? 'stop' : 'play'} size={16} title={playing ? 'Stop playing' : 'Play'} />
        <ChipText name={name} note={byteSizeText(size)} />
      </button>
    </ChipFrame>
  );
}
