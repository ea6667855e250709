import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { fullPane } from '../../foundation/page-signals.ts';
import { isPcWindow, modKeyPrefix } from '../../foundation/platform.ts';
import { openFolderTab } from '../contents/open-tabs.ts';
import { paneTabs, usePaneSpace } from '../pane-space.ts';
import { TabListMenu } from '../strip/tab-list-menu.tsx';
import { openFromHistory } from '../tabs/open-website.ts';
import { canReopen, reopenClosed } from '../tabs/tab-actions.ts';
import { menuAsk } from '../tabs/tab-asks.ts';
import { shownTab } from '../tabs/tab-store.ts';
import { isHere, windowBrowser } from '../websites/websites-here.ts';
import { HistoryPopover } from './history-popover.tsx';
import { LoginMenu } from './login-menu.tsx';
import { pageSections } from './page-sections.ts';
import { paneTargets } from './share/pane-targets.ts';
import { prepareShareMenu, type ShareMenuName, shareMenuNames, shareMenus } from './share/share-menus.ts';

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
