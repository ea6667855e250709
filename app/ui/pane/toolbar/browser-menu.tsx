import { useState } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { fullAreaSpace } from '../../foundation/page-signals.ts';
import { isPcWindow, modKeyPrefix } from '../../foundation/platform.ts';
import { usePaneSpace } from '../pane-space.ts';
import { TabListMenu } from '../strip/tab-list-menu.tsx';
import { lastClosed, reopenClosed } from '../tabs/tab-actions.ts';
import { tabsOf } from '../tabs/tab-store.ts';

export function BrowserMenu() {
  const space = usePaneSpace();
  const { button, popover } = usePopover();
  const [listAnchor, setListAnchor] = useState<HTMLElement | null>(null);
  const full = fullAreaSpace.value === space;
  const sections = [
    sectionOf([
      { label: 'All tabs', hint: String(tabsOf(space).length), onSelect: () => setListAnchor(popover.anchor) },
      {
        label: 'Reopen closed tab',
        hint: isPcWindow ? `${modKeyPrefix}Shift+T` : undefined,
        disabled: !lastClosed(space),
        onSelect: () => reopenClosed(space),
      },
    ]),
    sectionOf([
      !compactLayout.value && {
        label: full ? 'Exit full view' : 'Full view',
        onSelect: () => (fullAreaSpace.value = full ? null : space),
      },
    ]),
  ];
  return (
    <>
      <IconButton icon="dots-three-vertical" size="small" iconSize={18} label="Browser menu" title="Menu" {...button} />
      <Menu {...popover} label="Browser menu" placement="bottom-end" sections={sections} />
      {listAnchor && <TabListMenu anchor={listAnchor} onClose={() => setListAnchor(null)} />}
    </>
  );
}
