import { useEffect, useRef, useState } from 'preact/hooks';
import type { MediaKind } from '../../../../../common/records/media-entry.ts';
import { useNearScreen } from '../../../controls/hooks/use-near-screen.ts';
import { Icon } from '../../../controls/icon.tsx';
import { rpc } from '../../../foundation/link/rpc.ts';
import { ThumbCache } from './thumb-cache.ts';
import './media-thumb.css';

const mediaThumbs = new ThumbCache((fileId) => rpc.call('media.thumb', { fileId }));
const icons = { image: 'image', video: 'play', audio: 'play', document: 'file-text', other: 'file' } as const;

/** The picture of an image or a video, else the icon of the file's kind. */
export function MediaThumb({ fileId, kind }: { fileId: string; kind: MediaKind }) {
  const place = useRef<HTMLSpanElement>(null);
  const near = useNearScreen(place);
  const [picture, setPicture] = useState(() =>
    kind === 'image' || kind === 'video' ? mediaThumbs.peek(fileId) : null,
  );
  useEffect(() => {
    if (near && picture === undefined) void mediaThumbs.get(fileId).then(setPicture);
  }, [near]);

  function broken(): void {
    mediaThumbs.drop(fileId);
    setPicture(null);
  }

  return (
    <span class="media-thumb" ref={place}>
      {picture && <img src={picture} alt="" decoding="async" draggable={false} onError={broken} />}
      {(!picture || kind === 'video') && <Icon name={icons[kind]} size={picture ? 12 : 20} />}
    </span>
  );
}
