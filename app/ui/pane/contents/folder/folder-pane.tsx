import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import type { PathEntry, PathList } from '../../../../../common/records/path.ts';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { rpc } from '../../../foundation/link/rpc.ts';
import { usePaneSpace } from '../../pane-space.ts';
import { type PanelTab, workspaceTabId } from '../../tabs/workspace-tab.ts';
import { openFileTab, openFolderTab } from '../open-tabs.ts';
import { PaneNote, PaneWaiting } from '../pane-content.tsx';
import { pathMenu } from '../path-menu.ts';
import { PathNotFound } from '../path-not-found.tsx';
import { type PathPlace, pathPlaceOf, placeKey } from '../path-place.ts';
import { pollWithBackoff } from '../poll-with-backoff.ts';
import { useScrollPosition } from '../positions/use-scroll-position.ts';
import { useGrowingCount } from '../use-growing-count.tsx';

/** The tab of the folder that the person has just stepped into: the row that had the focus is gone. */
let steppedInto: string | undefined;

export function FolderPane({ tab }: { tab: PanelTab<'folder'> }) {
  const here = { space: usePaneSpace(), replace: tab.id };
  const { listing, error } = useListing(tab, () => openFileTab(tab, here));
  const { count, end } = useGrowingCount(listing?.entries.length ?? 0, 200);
  const root = useRef<HTMLDivElement>(null);
  const parent = listing?.parent;
  useScrollPosition(tab.id, root);

  useEffect(() => {
    if (!listing || steppedInto !== tab.id) return;
    steppedInto = undefined;
    if (document.activeElement?.matches('body, [role="tab"]'))
      root.current?.querySelector<HTMLElement>('button:enabled')?.focus();
  }, [listing]);

  function step(path: string): void {
    const place = { path, device: tab.device };
    steppedInto = workspaceTabId({ kind: 'folder', ...place });
    openFolderTab(place, here);
  }

  function open({ path, folder }: PathEntry): void {
    if (folder) step(path);
    else openFileTab({ path, device: tab.device }, { space: here.space });
  }

  function body() {
    if (error || !listing) return <PaneWaiting label="Loading folder" error={error} />;
    const { entries, missing, near } = listing;
    if (missing) return <PathNotFound tab={tab} near={near} />;
    if (entries.length === 0) return <PaneNote text="This folder is empty." />;
    return (
      <div class="pane-rows">
        <ul aria-label="Folder">
          {entries.slice(0, count).map((entry) => (
            <FolderRow key={entry.path} entry={entry} device={tab.device} onOpen={() => open(entry)} />
          ))}
        </ul>
        {end}
      </div>
    );
  }

  return (
    <div class="pane-content" ref={root}>
      <header>
        <ListRow icon="arrow-up" label="Up" disabled={!parent} onClick={() => parent && step(parent)} />
      </header>
      {body()}
      {listing && listing.total > listing.entries.length && (
        <footer>
          <small>{`The first ${listing.entries.length} of ${listing.total}.`}</small>
        </footer>
      )}
    </div>
  );
}

function FolderRow({ entry, device, onOpen }: { entry: PathEntry; device?: string; onOpen(): void }) {
  const menu = useContextMenu(() => pathMenu({ path: entry.path, device }));
  return (
    <li>
      <ListRow icon={entry.folder ? 'folder' : 'file'} label={visibleName(entry.name)} onClick={onOpen} {...menu} />
    </li>
  );
}

/** The folder's entries as they change on disk. `onFile` hears that the path is no folder. */
function useListing(tab: PathPlace, onFile: () => void): { listing?: PathList; error?: string } {
  const [state, setState] = useState<{ listing?: PathList; error?: string }>({});
  useEffect(() => {
    const place = pathPlaceOf(tab);
    let turn = 0;
    let last: string | undefined;

    async function fetchListing(): Promise<boolean> {
      const mine = ++turn;
      try {
        const listing = await rpc.call('files.listPath', place);
        const form = JSON.stringify(listing);
        if (mine !== turn || form === last) return false;
        last = form;
        setState({ listing });
        return true;
      } catch (error) {
        if (mine !== turn) return false;
        setState(({ listing }) => ({ listing, error: errorText(error) }));
        const askedBefore = last === 'failed';
        last = 'failed';
        const read = askedBefore ? undefined : await rpc.call('files.readPath', place).catch(() => undefined);
        if (mine === turn && read && read.state !== 'folder') onFile();
        return false;
      }
    }

    const stopPolling = fetchListing().then(() => (turn > 0 ? pollWithBackoff(fetchListing) : undefined));
    return () => {
      turn = -1;
      void stopPolling.then((stop) => stop?.());
    };
  }, [placeKey(tab)]);
  return state;
}
