import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { mediaLimits } from '../../../../../common/records/media-entry.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { together } from '../../../controls/listen.ts';
import { MoreButton } from '../../../controls/more-button.tsx';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { firstOf } from '../../../data/load/first-of.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { openPane } from '../../tabs/open-pane.ts';
import { PaneNote, PaneWaiting } from '../pane-content.tsx';
import { AddMediaButton } from './add-media-button.tsx';
import { mediaFactsText } from './media-texts.ts';
import { MediaThumb } from './media-thumb.tsx';

const typingMs = 200;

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
