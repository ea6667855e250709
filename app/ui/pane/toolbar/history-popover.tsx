import { useEffect, useRef, useState } from 'preact/hooks';
import type { HistoryEntry } from '../../../../common/desktop/web-tab-record.ts';
import { type ListPart, listPart } from '../../../../common/list-part.ts';
import { displayUrl } from '../../../../common/web-address.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { SearchField } from '../../controls/fields/search-field.tsx';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Popover, returnFocus } from '../../controls/layers/popover.tsx';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { MoreButton } from '../../controls/more-button.tsx';
import { runOrNotify, toastError } from '../../controls/notices/toasts.ts';
import { fullTime, shortTime } from '../../controls/time-texts.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { windowBrowser } from '../websites/websites-here.ts';
import './history-popover.css';

interface HistoryPopoverProps {
  anchor: HTMLElement;
  onClose(): void;
  onOpen(url: string, inNewTab: boolean): void;
}

const pagesAtOnce = 200;

/** The pages that the person has visited in this window. */
export function HistoryPopover({ anchor, onClose, onOpen }: HistoryPopoverProps) {
  const [query, setQuery] = useState('');
  const [list, setList] = useState<ListPart<HistoryEntry>>();
  const [wish, setWish] = useState({ query, count: pagesAtOnce });
  const count = wish.query === query ? wish.count : pagesAtOnce;
  const pages = list?.items;
  const asked = useRef(0);

  useEffect(() => {
    const request = ++asked.current;
    windowBrowser?.history({ query, limit: count + 1 }).then(
      (found) => request === asked.current && setList(listPart(found, count)),
      (error) => request === asked.current && toastError(error, 'Could not read your history'),
    );
    return () => void asked.current++;
  }, [query, count]);

  async function clear(): Promise<void> {
    onClose();
    const agreed = await confirmDialog({
      title: 'Clear history?',
      body: pcText(
        'Every page in your browser history is removed from this PC. Open tabs, sign-ins and downloads stay.',
      ),
      confirmLabel: 'Clear history',
      danger: true,
    });
    if (agreed) await runOrNotify(() => windowBrowser?.history({ clear: true }), 'Could not clear your history');
  }

  function open({ url }: HistoryEntry, inNewTab: boolean): void {
    onClose();
    returnFocus({ anchor });
    onOpen(url, inNewTab);
  }

  return (
    <Popover
      open
      anchor={anchor}
      onClose={onClose}
      label="History"
      class="history-popover"
      width={380}
      placement="bottom-end"
    >
      <SearchField label="Search history" placeholder="Search history" query={query} onQuery={setQuery} takesFocus />
      <nav aria-label="Pages you visited">
        {pages?.length === 0 && (
          <EmptyState>{query ? 'No page in your history matches.' : 'Pages you visit show up here.'}</EmptyState>
        )}
        {pages?.map((page) => (
          <ListRow
            key={page.url}
            icon="globe"
            label={page.title || displayUrl(page.url)}
            hint={displayUrl(page.url)}
            onClick={({ ctrlKey, metaKey }) => open(page, ctrlKey || metaKey)}
            onAuxClick={({ button }) => button === 1 && open(page, true)}
          >
            <small title={fullTime(page.at)}>{shortTime(page.at)}</small>
          </ListRow>
        ))}
        {list?.more && <MoreButton onClick={() => setWish({ query, count: count + pagesAtOnce })} />}
      </nav>
      <Button disabled={!pages?.length || query !== ''} onClick={clear}>
        Clear history
      </Button>
    </Popover>
  );
}
