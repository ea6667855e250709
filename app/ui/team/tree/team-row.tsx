import type { ComponentChildren } from 'preact';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import type { TeamFolds } from './team-folds.ts';
import { useTeamDrag } from './use-team-drag.ts';
import './team-row.css';

/** Where a row stands in the tree. */
export interface RowPlace {
  depth?: number;
  /** Absent for a row with nobody below it. */
  folds?: TeamFolds;
  /** What its caret shows, when that is not only reports. */
  below?: string;
}

interface TeamRowProps extends RowPlace {
  id: string;
  name: string;
  avatar: ComponentChildren;
  tag?: ComponentChildren;
  line: ComponentChildren;
  selected: boolean;
  movable: boolean;
  menu(): MenuSection[];
  onOpen(): void;
  children?: ComponentChildren;
}

export function TeamRow(props: TeamRowProps) {
  const { id, name, avatar, tag, line, selected, movable, depth = 0, folds, below, menu, onOpen, children } = props;
  return (
    <div
      class={classes('team-row', selected && 'selected')}
      style={{ '--depth': depth }}
      {...useContextMenu(menu)}
      {...useTeamDrag(id, movable)}
    >
      {folds ? <TeamCaret id={id} name={name} folds={folds} below={below} /> : <span class="team-caret" />}
      <button type="button" class="team-row-link" aria-current={selected ? 'page' : undefined} onClick={onOpen}>
        <span aria-hidden="true">{avatar}</span>
        <span class="grow">
          <span class="team-row-name">
            <b class="ellipsis">{name}</b>
            {tag}
          </span>
          {line && <small class="ellipsis">{line}</small>}
        </span>
        {children}
      </button>
    </div>
  );
}

function TeamCaret(props: { id: string; name: string; folds: TeamFolds; below?: string }) {
  const { id, name, folds, below = 'reports' } = props;
  const open = folds.isOpen(id);
  return (
    <button
      type="button"
      class="team-caret touch-target"
      aria-label={`${open ? 'Hide' : 'Show'} ${below} of ${name}`}
      aria-expanded={open}
      onClick={() => folds.toggle(id)}
    >
      <Icon name={open ? 'caret-down' : 'caret-right'} size={12} />
    </button>
  );
}
