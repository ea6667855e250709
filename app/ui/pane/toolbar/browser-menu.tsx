import './history-popover.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { HistoryEntry } from '../../../../common/desktop/web-tab-record.ts';
import { type ListPart, listPart } from '../../../../common/list-part.ts';
import type { FillChoice } from '../../../../common/records/secret.ts';
import { displayUrl } from '../../../../common/web-address.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { copyText } from '../../controls/copy-text.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { SearchField } from '../../controls/fields/search-field.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Popover, returnFocus } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { Menu } from '../../controls/menus/menu.tsx';
import { type MenuSection, sectionOf } from '../../controls/menus/menu-sections.ts';
import { MoreButton } from '../../controls/more-button.tsx';
import { runOrNotify, toastError } from '../../controls/notices/toasts.ts';
import { fullTime, shortTime } from '../../controls/time-texts.ts';
import { isWebAddress } from '../../foundation/addresses.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { fullPane } from '../../foundation/page-signals.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isPcWindow, modKeyPrefix, openOutside } from '../../foundation/platform.ts';
import { openFolderTab } from '../contents/open-tabs.ts';
import { paneTabs, usePaneSpace } from '../pane-space.ts';
import { markPageRegion, markScreenRegion } from '../pointing/mark-region.ts';
import { TabListMenu } from '../strip/tab-list-menu.tsx';
import { openFromHistory } from '../tabs/open-website.ts';
import { canReopen, openFind, reopenClosed } from '../tabs/tab-actions.ts';
import { menuAsk } from '../tabs/tab-asks.ts';
import { shownTab } from '../tabs/tab-store.ts';
import { tabAddress } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { loginItem } from '../websites/website-menu.ts';
import { isHere, tellBrowser, type WebsiteHere, websiteOf, windowBrowser } from '../websites/websites-here.ts';
import { paneTargets } from './share/pane-targets.ts';
import { prepareShareMenu, type ShareMenuName, shareMenuNames, shareMenus } from './share/share-menus.ts';

const pagesAtOnce = 200;

interface OpenMenu {
  anchor: HTMLElement | null;
  onClose(): void;
}

type FurtherMenu = ShareMenuName | 'All tabs' | 'History' | 'Fill login';

export function BrowserMenu() {
  const space = usePaneSpace();
  const { button, popover } = usePopover();
  const place = useRef<HTMLSpanElement>(null);
  const [further, setFurther] = useState<FurtherMenu>();
  const asked = menuAsk.value?.space === space ? menuAsk.value.menu : undefined;
  paneTargets.use();
  useLayoutEffect(() => {
    if (!asked) return;
    menuAsk.value = null;
    setFurther(asked);
  }, [asked]);

  const anchor = place.current?.querySelector('button');
  return (
    <span ref={place}>
      <IconButton icon="dots-three-vertical" size="small" iconSize={18} label="Browser menu" title="Menu" {...button} />
      {popover.anchor && <MainMenu {...popover} onFurther={setFurther} />}
      {further && anchor && <Further name={further} anchor={anchor} onClose={() => setFurther(undefined)} />}
    </span>
  );
}

function MainMenu({ onFurther, ...menu }: OpenMenu & { onFurther(name: FurtherMenu): void }) {
  const space = usePaneSpace();
  const menus = shareMenus(space);
  const full = fullPane.value;

  async function openShareMenu(name: ShareMenuName): Promise<void> {
    await prepareShareMenu(name, space);
    onFurther(name);
  }

  const sections = [
    ...pageSections(shownTab(space), space, () => onFurther('Fill login')),
    sectionOf(
      shareMenuNames.map(
        (name) => menus[name].length > 0 && { label: name, hint: '›', onSelect: () => openShareMenu(name) },
      ),
    ),
    sectionOf([
      { label: 'All tabs', hint: String(paneTabs().length), onSelect: () => onFurther('All tabs') },
      windowBrowser && { label: 'Downloads', onSelect: () => openDownloads(space) },
      windowBrowser && { label: 'History', hint: `${modKeyPrefix}H`, onSelect: () => onFurther('History') },
      {
        label: 'Reopen closed tab',
        hint: isPcWindow ? `${modKeyPrefix}Shift+T` : undefined,
        disabled: !canReopen(),
        onSelect: () => reopenClosed(space),
      },
    ]),
    sectionOf([
      !compactLayout.value && {
        label: full ? 'Exit full view' : 'Full view',
        onSelect: () => (fullPane.value = !full),
      },
    ]),
  ];
  return <Menu open {...menu} label="Browser menu" placement="bottom-end" sections={sections} />;
}

/** What the person has saved from websites. */
async function openDownloads(space: string): Promise<void> {
  const { workspace } = await rpc.call('system.root');
  openFolderTab({ path: `${workspace}/downloads/personal` }, { space });
}

function Further({ name, ...menu }: { name: FurtherMenu; anchor: HTMLElement; onClose(): void }) {
  const space = usePaneSpace();
  const tab = shownTab(space);
  if (name === 'All tabs') return <TabListMenu {...menu} />;
  if (name === 'Fill login') return isHere(tab) ? <LoginMenu {...menu} tab={tab} /> : null;
  if (name === 'History')
    return <HistoryPopover {...menu} onOpen={(url, fresh) => openFromHistory(url, space, fresh)} />;
  return <Menu open {...menu} label={name} placement="bottom-end" sections={shareMenus(space)[name]} />;
}

/** The logins that can be typed into the website, those for its site first. */
function LoginMenu({ tab, ...menu }: { tab: WebsiteHere; anchor: HTMLElement; onClose(): void }) {
  // What follows the site may be longer than the runtime takes.
  const url = `${new URL(tabAddress(tab)).origin}/`;
  const { data: logins, error } = useLoad(() => rpc.call('secrets.fillChoices', { url }), [url]);
  if (!logins && !error) return null;

  const item = (choice: FillChoice) => loginItem(choice, tab, url);
  const nothing = { label: error ?? 'No logins in the catalog yet', disabled: true, onSelect: () => {} };
  const suggested = logins?.filter((login) => login.suggested) ?? [];
  const others = logins?.filter((login) => !login.suggested) ?? [];
  const sections = [
    { items: suggested.map(item) },
    { title: suggested.length > 0 ? 'All logins' : undefined, items: others.map(item) },
    { items: logins?.length ? [] : [nothing] },
  ];
  return <Menu open {...menu} label="Fill login" placement="bottom-end" sections={sections} />;
}

interface HistoryPopoverProps {
  anchor: HTMLElement;
  onClose(): void;
  onOpen(url: string, inNewTab: boolean): void;
}

/** The pages that the person has visited in this window. */
function HistoryPopover({ anchor, onClose, onOpen }: HistoryPopoverProps) {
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

/** What can be done with the page that the tab shows. */
function pageSections(tab: WorkspaceTab | undefined, space: string, chooseLogin: () => void): MenuSection[] {
  if (tab?.kind === 'screen' && canCall('computer.preview'))
    return [sectionOf([{ label: 'Mark a region', onSelect: markScreenRegion }])];
  if (!isHere(tab)) return [];
  const page = websiteOf(tab);
  const address = tabAddress(tab);
  const id = tab.tab;
  const zoom = page?.zoom ?? 100;
  const disabled = !page;
  const zoomBy = (step: 1 | -1 | 0) => () => tellBrowser({ action: 'zoom', id, step });
  return [
    sectionOf([
      { label: 'Find in page', hint: `${modKeyPrefix}F`, onSelect: () => openFind(space) },
      { label: 'Zoom in', hint: `${zoom}%`, disabled, onSelect: zoomBy(1) },
      { label: 'Zoom out', disabled, onSelect: zoomBy(-1) },
      { label: 'Actual size', disabled: zoom === 100, onSelect: zoomBy(0) },
      {
        label: page?.muted ? 'Unmute tab' : 'Mute tab',
        disabled,
        onSelect: () => tellBrowser({ action: 'mute', id }),
      },
      { label: 'Mark a region', disabled: !address, onSelect: () => markPageRegion(tab) },
      { label: 'DevTools', hint: 'F12', disabled, onSelect: () => tellBrowser({ action: 'devtools', id }) },
    ]),
    sectionOf([
      canCall('secrets.fillChoices') && {
        label: 'Fill login',
        hint: `${modKeyPrefix}Shift+L`,
        disabled: !isWebAddress(address),
        onSelect: chooseLogin,
      },
      { label: 'Copy address', disabled: !address, onSelect: () => copyText(address) },
      { label: 'Open in system browser', disabled: !isWebAddress(address), onSelect: () => openOutside(address) },
      page?.transient && { label: 'Keep tab', onSelect: () => tellBrowser({ action: 'keep', id }) },
    ]),
  ];
}
