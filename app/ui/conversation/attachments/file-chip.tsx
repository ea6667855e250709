import { playTime } from '../../../../common/media/media-time.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { IconButton } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Spinner } from '../../controls/spinner.tsx';
import { isImageAttachment } from './attachment-kinds.ts';
import { openAttachment, openingFiles } from './open-attachment.ts';
import { useMediaFacts } from './use-media-facts.ts';
import './file-chip.css';
import type { ComponentChildren } from 'preact';

interface FileChipProps {
  attachment: Attachment;
  onRemove?(): void;
}

export function FileChip({ attachment, onRemove }: FileChipProps) {
  const { fileId, name, mime, size } = attachment;
  const isVideo = mime.startsWith('video/');
  const factsOf = useMediaFacts(isVideo ? [fileId] : []);
  const durationMs = attachment.durationMs ?? factsOf(fileId)?.durationMs;
  const icon = isImageAttachment(attachment) ? 'image' : isVideo ? 'play' : 'paperclip';
  const facts = [durationMs && playTime(durationMs), size > 0 && byteSizeText(size)].filter(Boolean);
  return (
    <ChipFrame name={name} onRemove={onRemove}>
      <button type="button" class="touch-target" title={name} onClick={() => openAttachment(attachment)}>
        {openingFiles.value.includes(fileId) ? <Spinner size={16} /> : <Icon name={icon} size={16} />}
        <ChipText name={name} note={facts.join(' · ')} />
      </button>
    </ChipFrame>
  );
}

interface ChipFrameProps {
  name: string;
  removeLabel?: string;
  onRemove?(): void;
  children: ComponentChildren;
}

export function ChipFrame({ name, removeLabel = `Remove ${name}`, onRemove, children }: ChipFrameProps) {
  return (
    <span class="file-chip">
      {children}
      {onRemove && <IconButton icon="x" iconSize={12} size="small" label={removeLabel} onClick={onRemove} />}
    </span>
  );
}

export function ChipText({ name, note }: { name: string; note?: string }) {
  return (
    <>
      <span class="ellipsis">{visibleName(name)}</span>
      {note && <small>{note}</small>}
    </>
  );
}

/** Marks of writing direction could make "fdp.exe" read as "exe.pdf". */
export function visibleName(name: string): string {
  return name.replace(/\p{Bidi_Control}/gu, '');
}
