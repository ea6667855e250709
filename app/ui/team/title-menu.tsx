import { Icon } from '../controls/icon.tsx';
import { usePopover } from '../controls/layers/use-popover.ts';
import { Menu } from '../controls/menus/menu.tsx';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import './title-menu.css';

/** A header's title that opens the menu of what the page shows; plain words when the menu has nothing. */
export function TitleMenu({ name, sections }: { name: string; sections(): MenuSection[] }) {
  const { button, popover } = usePopover();
  const menu = sections();
  if (menu.every(({ items }) => items.length === 0)) return <h1 class="ellipsis">{name}</h1>;
  return (
    <>
      <h1 class="title-menu">
        <button type="button" class="touch-target" {...button}>
          <span class="ellipsis">{name}</span>
          <Icon name="caret-down" size={12} />
        </button>
      </h1>
      <Menu {...popover} label={`${name} menu`} placement="bottom-start" sections={menu} />
    </>
  );
}
