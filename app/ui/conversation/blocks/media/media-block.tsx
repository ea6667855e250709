import { useState } from 'preact/hooks';
import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { firstText, scalarText } from '../../../../../common/blocks/values/loose-values.ts';
import { ticketMediaProps } from '../../../data/files/stored-file-url.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { openInChatPane } from '../../attachments/open-attachment.ts';
import { playAlone } from '../../attachments/playing-audio.ts';
import { mediaKindOf } from './media-kinds.ts';
import { MediaUnplayable } from './media-notes.tsx';
import type { MediaRef } from './use-media-source.tsx';
import { useMediaSource } from './use-media-source.tsx';
import './media-block.css';

export function MediaBlock({ src, fileId, kind, caption, items = [] }: BlockOf<'media'>) {
  return (
    <>
      {src && <MediaFigure src={src} fileId={fileId} kind={kind} caption={caption} />}
      {items.length > 0 && (
        <div class="tiles">
          {items.map((item, place) => (
            <MediaFigure
              key={place}
              src={firstText(item, ['src', 'url']) ?? ''}
              fileId={scalarText(item.fileId)}
              kind={scalarText(item.kind)}
              caption={scalarText(item.caption)}
            />
          ))}
        </div>
      )}
    </>
  );
}

export function MediaFigure({ kind: given, caption, ...media }: MediaRef & { kind?: string; caption?: string }) {
  const kind = mediaKindOf(media.src, given);
  return (
    <figure class="media-figure">
      {kind === 'image' ? (
        <BlockImage {...media} alt={caption} opens={isPcWindow} />
      ) : (
        <BlockPlayer {...media} kind={kind} />
      )}
      {caption && <figcaption>{caption}</figcaption>}
    </figure>
  );
}

export function BlockImage({ alt = '', opens, ...media }: MediaRef & { alt?: string; opens?: boolean }) {
  const { url, id, note } = useMediaSource(media, 'image');
  const [broken, setBroken] = useState<string>();
  if (!url) return <>{note}</>;
  if (broken === url) return <MediaUnplayable kind="image" fileId={id} />;
  const picture = (
    <img src={url} alt={alt} loading="lazy" referrerpolicy="no-referrer" onError={() => setBroken(url)} />
  );
  if (!opens || !id) return picture;
  return (
    <button type="button" aria-label={`Open ${alt || 'picture'}`} onClick={() => openInChatPane(id)}>
      {picture}
    </button>
  );
}

export function BlockPlayer({ kind, ...media }: MediaRef & { kind: 'audio' | 'video' }) {
  const { url, id, size, note } = useMediaSource(media, kind);
  const [broken, setBroken] = useState<string>();
  if (!url) return <>{note}</>;
  if (broken === url)
    return <MediaUnplayable kind={kind} fileId={id} size={size} onRetry={() => setBroken(undefined)} />;
  const player = {
    src: url,
    controls: true,
    ...ticketMediaProps(url),
    preload: 'metadata' as const,
    onError: () => setBroken(url),
    onPlay: ({ currentTarget }: { currentTarget: HTMLMediaElement }) => playAlone(currentTarget),
  };
  return kind === 'video' ? <video {...player} playsInline /> : <audio {...player} />;
}
