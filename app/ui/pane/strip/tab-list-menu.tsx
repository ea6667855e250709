import { useEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Popover, returnFocus } from '../../controls/layers/popover.tsx';
import { moveMenuFocus } from '../../controls/menus/menu.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { PaneSpace, type PlacedTab, paneTabs, placedKey, usePaneSpace } from '../pane-space.ts';
import { closeTab } from '../tabs/tab-actions.ts';
import { shownTab } from '../tabs/tab-store.ts';
import { tabHost, tabTitle } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { goToTab } from '../websites/where-hands-are.ts';
import { TabIcon } from './tab-icon.tsx';
import { tabMenu } from './tab-menu.ts';

export function TabListMenu({ anchor, onClose }: { anchor: HTMLElement; onClose(): void }) {
  const space = usePaneSpace();
  const tab = shownTab(space);
  const shown = tab && placedKey({ space, tab });
  const tabs = paneTabs();
  const rows = useRef<HTMLDivElement>(null);

  // Also when a row has gone, and taken the focus along.
  useEffect(() => rows.current?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus(), [tabs.length]);

  function choose(chosen: PlacedTab): void {
    onClose();
    returnFocus({ anchor });
    goToTab(chosen.tab.id, chosen.space);
  }

  return (
    <Popover
      open
      anchor={anchor}
      onClose={onClose}
      role="menu"
      class="menu"
      label="Tabs"
      width={300}
      placement="bottom-end"
      onKeyDown={moveMenuFocus}
    >
      <div ref={rows}>
        {tabs.map((one) => (
          <PaneSpace.Provider key={placedKey(one)} value={one.space}>
            <TabListRow tab={one.tab} selected={placedKey(one) === shown} onChoose={() => choose(one)} />
          </PaneSpace.Provider>
        ))}
      </div>
    </Popover>
  );
}

function TabListRow({ tab, selected, onChoose }: { tab: WorkspaceTab; selected: boolean; onChoose(): void }) {
  const space = usePaneSpace();
  const title = tabTitle(tab);
  return (
    <div class="menu-row" {...useContextMenu(() => tabMenu(tab, space))}>
      <button type="button" class="menu-item" role="menuitemradio" aria-checked={selected} onClick={onChoose}>
        <TabIcon tab={tab} sound />
        <span class="grow">
          <span class="ellipsis">{title}</span>
          {tabHost(tab) !== title && <small>{tabHost(tab)}</small>}
        </span>
        {selected && <Icon name="check" size={16} />}
      </button>
      <IconButton
        icon="x"
        size="small"
        role="menuitem"
        label={`Close ${title}`}
        onClick={() => closeTab(tab.id, space)}
      />
    </div>
  );
}
