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
import { paneTargets } from './share/pane-targets.ts';
import { prepareShareMenu, type ShareMenuName, shareMenuNames, shareMenus } from './share/share-menus.ts';

interface OpenMenu {
  anchor: HTMLElement | null;
  onClose(): void;
}

type FurtherMenu = ShareMenuName | 'All tabs';

export function BrowserMenu() {
  const { button, popover } = usePopover();
  const [further, setFurther] = useState<{ name: FurtherMenu; anchor: HTMLElement }>();
  const next = further && { anchor: further.anchor, onClose: () => setFurther(undefined) };
  paneTargets.use();
  return (
    <>
      <IconButton icon="dots-three-vertical" size="small" iconSize={18} label="Browser menu" title="Menu" {...button} />
      {popover.anchor && (
        <MainMenu {...popover} onFurther={(name) => popover.anchor && setFurther({ name, anchor: popover.anchor })} />
      )}
      {next && (further.name === 'All tabs' ? <TabListMenu {...next} /> : <ShareMenu {...next} name={further.name} />)}
    </>
  );
}

function MainMenu({ onFurther, ...menu }: OpenMenu & { onFurther(name: FurtherMenu): void }) {
  const space = usePaneSpace();
  const menus = shareMenus(space);
  const full = fullAreaSpace.value === space;

  async function openShareMenu(name: ShareMenuName): Promise<void> {
    await prepareShareMenu(name, space);
    onFurther(name);
  }

  const sections = [
    sectionOf(
      shareMenuNames.map(
        (name) => menus[name].length > 0 && { label: name, hint: '›', onSelect: () => openShareMenu(name) },
      ),
    ),
    sectionOf([
      { label: 'All tabs', hint: String(tabsOf(space).length), onSelect: () => onFurther('All tabs') },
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
  return <Menu open {...menu} label="Browser menu" placement="bottom-end" sections={sections} />;
}

function ShareMenu({ name, ...menu }: OpenMenu & { name: ShareMenuName }) {
  const sections = shareMenus(usePaneSpace())[name];
  return <Menu open {...menu} label={name} placement="bottom-end" sections={sections} />;
}
