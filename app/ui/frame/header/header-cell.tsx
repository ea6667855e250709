import { Badge } from '../../controls/badge.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { LazyMenu } from '../../controls/menus/lazy-menu.ts';
import { compactLayout } from '../../foundation/layout.ts';
import type { ButtonCell, Cell } from './cells.ts';

export function HeaderCellBox({ cell, lead }: { cell: Cell; lead?: boolean }) {
  const box = classes('frame-header-cell', lead && 'lead');
  if ('placeholder' in cell) return <div class={box} data-cell={cell.id} aria-hidden="true" />;
  if ('slot' in cell)
    return (
      <div class={box} data-cell={cell.id}>
        {cell.slot}
      </div>
    );
  return <HeaderCell cell={cell} class={box} lead={lead} />;
}

function HeaderCell({ cell, class: box, lead }: { cell: ButtonCell; class: string; lead?: boolean }) {
  const { id, icon, label, menu, tone = 'default' } = cell;
  const { button, popover } = usePopover();
  const action = menu
    ? button
    : { pressed: cell.pressed, 'aria-expanded': cell.expanded, onClick: () => cell.onClick?.() };
  return (
    <div class={box} data-cell={id}>
      <IconButton
        class={classes(
          'frame-header-button',
          tone !== 'default' && `tone-${tone}`,
          cell.class,
          popover.open && 'selected',
        )}
        icon={icon}
        iconSize={lead || compactLayout.value ? 20 : 18}
        label={label}
        aria-controls={cell.controls}
        disabled={cell.disabled}
        busy={cell.busy}
        {...action}
      >
        <Badge count={cell.badge} />
      </IconButton>
      {menu && <LazyMenu {...popover} placement="bottom-end" label={label} sections={menu} />}
    </div>
  );
}
