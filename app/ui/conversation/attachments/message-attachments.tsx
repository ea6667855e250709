import type { Attachment } from '../../../../common/records/message.ts';
import { useNearScreen } from '../../controls/hooks/use-near-screen.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { useFileUrl } from '../../data/files/use-file-url.ts';
import { isAudioAttachment, isImageAttachment } from './attachment-kinds.ts';
import { FileChip } from './file-chip.tsx';
import { openAttachment } from './open-attachment.ts';
import { playAlone } from './playing-audio.ts';
import { useMediaFacts } from './use-media-facts.ts';
import './message-attachments.css';
import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { Button, IconButton } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { isOwnLine, type Line } from '../../data/lines/line.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

const thumbHeight = 180;

export function MessageAttachments({ attachments, line }: { attachments: readonly Attachment[]; line?: Line }) {
  const unheard = line && retryDictationFile(line);
  const images = attachments.filter(isImageAttachment);
  const factsOf = useMediaFacts(
    attachments.flatMap(({ mime, fileId }) => (/^video\/|\/ogg/i.test(mime) ? fileId : [])),
  );
  const sounds = attachments.filter((file) => isAudioAttachment(file, factsOf(file.fileId)?.kind));
  const others = attachments.filter((file) => !images.includes(file) && !sounds.includes(file));
  return (
    <div class="message-attachments">
      {images.length > 0 && (
        <div class="file-chips">
          {images.map((file) => (
            <ImageThumb key={file.fileId + file.name} attachment={file} />
          ))}
        </div>
      )}
      {sounds.map((file) => (
        <AudioAttachment key={file.fileId + file.name} attachment={file}>
          {line && file.fileId === unheard && <RetranscribeButton line={line} />}
        </AudioAttachment>
      ))}
      {others.length > 0 && (
        <div class="file-chips">
          {others.map((file) => (
            <FileChip key={file.fileId + file.name} attachment={file} />
          ))}
        </div>
      )}
    </div>
  );
}

/** Has its size before the picture has come, so that nothing moves then. */
export function ImageThumb({ attachment }: { attachment: Attachment }) {
  const { fileId, name, width = 240, height = thumbHeight } = attachment;
  const button = useRef<HTMLButtonElement>(null);
  const { url, error } = useFileUrl(useNearScreen(button) ? fileId : undefined);
  const [broken, setBroken] = useState(false);
  if (error || broken) return <FileChip attachment={attachment} />;
  const scale = Math.min(1, thumbHeight / height);
  const style = { width: `${Math.round(width * scale)}px`, height: `${Math.round(height * scale)}px` };
  return (
    <button
      ref={button}
      type="button"
      class="image-thumb"
      style={style}
      title={name}
      onClick={() => openAttachment(attachment)}
    >
      {url ? <img src={url} alt={name} onError={() => setBroken(true)} /> : <Spinner size={16} />}
    </button>
  );
}

export function AudioAttachment({ attachment, children }: { attachment: Attachment; children?: ComponentChildren }) {
  const place = useRef<HTMLDivElement>(null);
  const { url } = useFileUrl(useNearScreen(place) ? attachment.fileId : undefined);
  return (
    <div class="audio-attachment no-swipe" ref={place}>
      {url ? (
        // biome-ignore lint/a11y/useMediaCaption: an attached file brings no captions.
        <audio
          controls
          preload="metadata"
          src={url}
          aria-label={attachment.name}
          onPlay={(event) => playAlone(event.currentTarget)}
        />
      ) : (
        <FileChip attachment={attachment} />
      )}
      {children}
    </div>
  );
}

/** The recording of the reader's own line that could not be heard. */
function retryDictationFile(line: Line): string | undefined {
  const { dictation } = line.meta;
  return dictation?.failed && isOwnLine(line) && canCall('voice.retranscribe') ? dictation.fileId : undefined;
}

function RetranscribeButton({ line: { id: messageId, meta } }: { line: Line }) {
  const [busy, run] = useBusyAction();
  const elsewhere = meta.dictation?.elsewhere;
  if (elsewhere)
    return (
      <Button
        busy={busy}
        title="No model at home can hear this recording. It is sent to this one only if you say so."
        onClick={() =>
          run(() => rpc.call('voice.retranscribe', { messageId, elsewhere: true }), 'Dictation not transcribed')
        }
      >
        Use {elsewhere}
      </Button>
    );
  return (
    <IconButton
      icon="arrow-clockwise"
      label={busy ? 'Transcribing' : 'Transcribe again'}
      busy={busy}
      onClick={() => run(() => rpc.call('voice.retranscribe', { messageId }), 'Dictation not transcribed')}
    />
  );
}
