import './frame-header.css';
import type { ComponentChildren } from 'preact';
import { Badge } from '../../controls/badge.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Lazy } from '../../controls/lazy.tsx';
import { LazyMenu } from '../../controls/menus/lazy-menu.ts';
import { feedbackCells } from '../../feedback/key/feedback-cells.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { type ButtonCell, type Cell, firstCells, type SearchState, withSearchCell } from './cells.ts';

/** Fetched once a header can search, so that it is there when the person does. */
const searchCode = new Lazy(() => import('./header-search.tsx'));

export interface HeaderProps {
  zone?: 'main' | 'side' | 'phone';
  title?: ComponentChildren;
  lead?: Cell;
  cells?: readonly Cell[];
  /** While it is open, its field stands in the title's place. */
  search?: SearchState;
  /** A second segment before the end cells: cells, and the title of a side panel. */
  near?: readonly Cell[];
  panel?: { title: string; onClose(): void };
}

/** The header that every pane starts with. */
export function FrameHeader(props: HeaderProps) {
  const { zone = 'main', title, cells = [], search, near, panel } = props;
  const lead = props.lead ?? firstCells.value[zone];
  const marks = classes(lead && 'has-lead', (near || panel) && 'has-segments');
  const end = withSearchCell(cells, search);
  const HeaderSearch = search && searchCode.get()?.HeaderSearch;
  const ownKey = compactLayout.value && !end.some(({ id }) => id === 'feedback');
  const box = (cell: Cell) => <HeaderCellBox key={cell.id} cell={cell} />;
  return (
    <header class={classes('frame-header', `zone-${zone}`, marks)} data-zone={zone}>
      {lead && <HeaderCellBox cell={lead} lead />}
      <div class="title">{search?.open && HeaderSearch ? <HeaderSearch {...search} /> : headingOf(title)}</div>
      {near?.map(box)}
      {panel && (
        <div class="panel">
          <h3 class="ellipsis">{panel.title}</h3>
          <IconButton icon="x" size="small" label={`Close ${panel.title.toLowerCase()}`} onClick={panel.onClose} />
        </div>
      )}
      {[...end, ...(ownKey ? feedbackCells() : [])].map(box)}
    </header>
  );
}

function headingOf(title: ComponentChildren): ComponentChildren {
  const isText = typeof title === 'number' || (typeof title === 'string' && title !== '');
  return isText ? <h1 class="ellipsis">{title}</h1> : title;
}

function HeaderCellBox({ cell, lead }: { cell: Cell; lead?: boolean }) {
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
