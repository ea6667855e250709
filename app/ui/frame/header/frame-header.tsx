import './frame-header.css';
import type { ComponentChildren } from 'preact';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { Lazy } from '../../controls/lazy.tsx';
import { feedbackCells } from '../../feedback/key/feedback-cells.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { type Cell, firstCells, type SearchState, withSearchCell } from './cells.ts';
import { HeaderCellBox } from './header-cell.tsx';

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
