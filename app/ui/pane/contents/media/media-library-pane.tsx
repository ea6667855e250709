import './media-thumb.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { type MediaEntry, type MediaKind, mediaLimits } from '../../../../../common/records/media-entry.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { IconButton } from '../../../controls/button.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { useNearScreen } from '../../../controls/hooks/use-near-screen.ts';
import { Icon } from '../../../controls/icon.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { together } from '../../../controls/listen.ts';
import { MoreButton } from '../../../controls/more-button.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { pickFiles } from '../../../controls/pick-files.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { uploadAttachment, uploadRecordingFile } from '../../../data/files/upload-file.ts';
import { firstOf } from '../../../data/load/first-of.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { openPane } from '../../tabs/open-pane.ts';
import { PaneNote, PaneWaiting } from '../pane-content.tsx';
import { mediaFactsText } from './media-texts.ts';
import { ThumbCache } from './thumb-cache.ts';

const typingMs = 200;
const phoneTag = 'from phone';
const mediaThumbs = new ThumbCache((fileId) => rpc.call('media.thumb', { fileId }));
const icons = { image: 'image', video: 'play', audio: 'play', document: 'file-text', other: 'file' } as const;

export function MediaLibraryPane() {
  const space = usePaneSpace();
  const [search, setSearch] = useState('');
  const query = firstChars(search.trim(), 200);
  const { entries, error, showMore } = useMediaList(query);

  function body() {
    if (error || !entries) return <PaneWaiting label="Loading" error={error} />;
    if (entries.length === 0) return <PaneNote text={query ? 'No media found.' : 'No files yet.'} />;
    return (
      <>
        <ul class="pane-rows" aria-label="Media">
          {entries.map((entry) => (
            <li key={entry.fileId}>
              <ListRow
                lead={<MediaThumb fileId={entry.fileId} kind={entry.kind} />}
                label={visibleName(entry.name)}
                hint={mediaFactsText(entry)}
                onClick={() => openPane({ kind: 'media', fileId: entry.fileId, name: entry.name }, { space })}
              />
            </li>
          ))}
        </ul>
        {showMore && <MoreButton onClick={showMore} />}
      </>
    );
  }

  return (
    <div class="pane-content">
      <header class="line">
        <div class="grow">
          <SearchField label="Search media" placeholder="Search media" query={search} onQuery={setSearch} />
        </div>
        <AddMediaButton />
      </header>
      {body()}
    </div>
  );
}

function useMediaList(query: string) {
  const [state, setState] = useState<{ entries?: MediaEntry[]; more?: boolean; error?: string }>({});
  const [wish, setWish] = useState({ query, count: mediaLimits.listed });
  const count = wish.query === query ? wish.count : mediaLimits.listed;
  useEffect(() => {
    let turn = 0;
    function fetchList(): void {
      const mine = ++turn;
      const text = query || undefined;
      firstOf(
        (part) => rpc.call('media.list', { ...part, text }),
        count,
        mediaLimits.maxListed,
        ({ fileId }) => fileId,
      ).then(
        ({ items: entries, more }) => mine === turn && setState({ entries, more }),
        (error) => mine === turn && setState({ error: errorText(error) }),
      );
    }
    const timer = setTimeout(fetchList, query ? typingMs : 0);
    return together(rpc.on('media.upserted', fetchList), rpc.onOpen(fetchList), () => {
      turn++;
      clearTimeout(timer);
    });
  }, [query, count]);
  const showMore = state.more && (() => setWish({ query, count: count + mediaLimits.listed }));
  return { ...state, showMore };
}

function AddMediaButton() {
  const [busy, run] = useBusyAction();
  async function add(): Promise<void> {
    const files = await pickFiles({ multiple: true });
    await run(async () => {
      for (const file of files) await runOrNotify(() => addMediaFile(file), `Couldn't add ${file.name}`);
    });
  }
  return <IconButton icon="plus" label={busy ? 'Adding files' : 'Add files'} busy={busy} onClick={add} />;
}

async function addMediaFile(file: File): Promise<void> {
  const isRecording = /^(audio|video)\//.test(file.type);
  const { fileId } = await (isRecording ? uploadRecordingFile : uploadAttachment)(file, file.name);
  await rpc.call('media.keep', { fileId });
  if (!onPhone()) return;
  const [{ tags = [] } = {}] = await rpc.call('media.list', { fileIds: [fileId] });
  if (!tags.includes(phoneTag)) await rpc.call('media.describe', { fileId, tags: [...tags, phoneTag] });
}

/** The picture of an image or a video, else the icon of the file's kind. */
function MediaThumb({ fileId, kind }: { fileId: string; kind: MediaKind }) {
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
