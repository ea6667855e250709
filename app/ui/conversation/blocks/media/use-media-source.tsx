import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { wholeAnswerLimit } from '../../../../../common/desktop/shell-addresses.ts';
import { errorText } from '../../../../../common/errors.ts';
import { isFileId } from '../../../../../common/ids.ts';
import type { StoredFile } from '../../../../../common/records/stored-file.ts';
import { byteSizeText, mebibyte, sizeAgainstLimit } from '../../../../../common/sizes.ts';
import { hourMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { inMemoryLimit } from '../../../data/files/file-urls.ts';
import { storedFileUrl } from '../../../data/files/stored-file-url.ts';
import { useFileUrl } from '../../../data/files/use-file-url.ts';
import { isWebAddress, openLink } from '../../../foundation/addresses.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { errorDetails } from '../../../foundation/link/rpc-error.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { visibleName } from '../../attachments/file-chip.tsx';
import { useMediaFacts } from '../../attachments/use-media-facts.ts';
import { linkPlace } from '../link-place.ts';
import type { BlockMediaKind } from './media-kinds.ts';
import { mediaKindWords, srcFileName } from './media-kinds.ts';
import { MediaNote, MediaUnplayable } from './media-notes.tsx';

export interface MediaRef {
  src: string;
  fileId?: string;
}

/** The most that is ever pulled into the page's memory for one player or picture. */
const mediaLoadLimit = 200 * mebibyte;
/** The runtime keeps a copy that nothing else names for a day. */
const copyLastsMs = 12 * hourMs;
const storedCopies = new Map<string, { copy: Promise<StoredFile>; at: number }>();

/** An address to show, or the note that stands in its place. */
export function useMediaSource(
  { src, fileId }: MediaRef,
  kind: BlockMediaKind,
): { url?: string; id?: string; size?: number; note?: ComponentChildren } {
  const [asked, setAsked] = useState<string>();
  const [allowed, setAllowed] = useState<string>();
  const givenId = [fileId, src].find(isFileId);
  const isInline = !givenId && /^data:/i.test(src);
  const isRemote = !givenId && isWebAddress(src);
  const stored = useLoad(async () => {
    if (givenId) return rpc.call('files.get', { id: givenId });
    if (isInline || isRemote) return undefined;
    return storedCopyOfPath(src, allowed !== src).catch((error) => {
      if (errorDetails(error).closedToAgents) return 'closed' as const;
      throw error;
    });
  }, [givenId, src, allowed]);
  const { id, size = 0 } = (stored.data !== 'closed' && stored.data) || {};
  const factsOf = useMediaFacts(id && kind === 'video' ? [id] : []);
  const shownId = id && (factsOf(id)?.previewFileId ?? id);
  const isWhole = isPcWindow && size > inMemoryLimit && size <= wholeAnswerLimit;
  const stream = shownId && (kind !== 'image' || isWhole) ? storedFileUrl(shownId) : undefined;
  const wanted = size <= inMemoryLimit || (asked === src && size <= mediaLoadLimit);
  const { url, error, progress } = useFileUrl(wanted && !stream ? shownId : undefined, mediaLoadLimit);
  const noun = mediaKindWords[kind];
  const icon = kind === 'image' ? 'image' : 'play';

  if (isRemote && asked === src) return { url: src };
  if (isRemote) {
    // The web app's content policy loads nothing from elsewhere.
    const press = () => (isPcWindow ? setAsked(src) : openLink(src));
    const words = `${isPcWindow ? 'Load' : 'Open'} ${kind}`;
    return {
      note: (
        <MediaNote text={linkPlace(src)}>
          <Button icon={icon} title={src} onClick={press}>
            {words}
          </Button>
        </MediaNote>
      ),
    };
  }
  if (isInline)
    return /^data:image\//i.test(src) && kind === 'image' ? { url: src } : { note: <MediaUnplayable kind={kind} /> };
  if (stream) return { id, size, url: stream };
  if (url) return { id, url };

  function note() {
    if (stored.data === 'closed') {
      return (
        <MediaNote text={`Agents may not read ${visibleName(src)}. Showing it stores a copy that they can read.`}>
          <Button icon={icon} onClick={() => setAllowed(src)}>{`Show ${noun}`}</Button>
        </MediaNote>
      );
    }
    if (stored.error || error) {
      const text =
        stored.error && !givenId
          ? `${srcFileName(src)} could not be opened.`
          : `Couldn't load this ${noun}. ${errorText(stored.error ?? error)}`;
      const retry = () => {
        stored.setData(undefined);
        void stored.reload();
      };
      return (
        <MediaNote text={text}>
          {(givenId || canCall('files.uploadPath')) && <Button onClick={retry}>Try again</Button>}
        </MediaNote>
      );
    }
    if (size > mediaLoadLimit) {
      const sizes = sizeAgainstLimit(size, mediaLoadLimit);
      if (!onPhone()) return <MediaUnplayable kind={kind} fileId={id} size={size} why={`It is too large: ${sizes}.`} />;
      return (
        <MediaNote
          text={`This ${noun} is too large for the phone: ${sizes}. Open it on your PC, or ask for a smaller copy.`}
        />
      );
    }
    if (!wanted)
      return (
        <MediaNote>
          <Button icon={icon} onClick={() => setAsked(src)}>{`Load ${noun} · ${byteSizeText(size)}`}</Button>
        </MediaNote>
      );
    return <MediaNote text={`Loading ${noun}…${progress ? ` ${Math.round(progress * 100)} %` : ''}`} />;
  }
  return { id, note: note() };
}

async function storedCopyOfPath(path: string, unasked: boolean): Promise<StoredFile> {
  // Reading from a share signs this PC in to it, which merely showing a message must not do.
  if (/^["'\s]*(?:[\\/]{2}|file:\/\/[^/]|file:\/{4})/i.test(path))
    throw new Error('The file lies on another computer.');
  const known = storedCopies.get(path);
  if (known && Date.now() - known.at < copyLastsMs) return known.copy;
  const copy = rpc.call('files.uploadPath', { path, unasked });
  storedCopies.set(path, { copy, at: Date.now() });
  copy.catch(() => storedCopies.delete(path));
  return copy;
}
