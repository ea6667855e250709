import type { ComponentChildren } from 'preact';
import { IconButton } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { Menu } from '../../../controls/menus/menu.tsx';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';

interface DetailsRowProps {
  name: string;
  lead: ComponentChildren;
  menu: MenuSection;
  class?: string;
  children: ComponentChildren;
}

/** A row whose menu opens by right click, by a long press, and by its button. */
export function DetailsRow({ name, lead, menu, class: extra, children }: DetailsRowProps) {
  const { button, popover } = usePopover();
  const label = `${name} options`;
  return (
    <li class={classes('details-row', extra)} {...useContextMenu(() => [menu])}>
      {lead}
      <div class="grow">{children}</div>
      {menu.items.length > 0 && <IconButton icon="dots-three" size="small" label={label} title="Options" {...button} />}
      <Menu {...popover} label={label} placement="bottom-end" width={240} sections={[menu]} />
    </li>
  );
}
