import { staysInside } from '../../controls/listen.ts';
import './team-row.css';
import { signal, useComputed } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { isAllowed } from '../../foundation/link/session.ts';
import { moveAgent } from '../menus/move-agent.ts';
import { teamMembers } from '../team-lists.ts';
import { reportsToDrop } from './reports-to-drop.ts';
import type { TeamFolds } from './team-folds.ts';

let draggedId: string | undefined;
const dropTargetId = signal<string | undefined>(undefined);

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

/** What lets a row be dragged and dropped on. */
function useTeamDrag(id: string, enabled = true) {
  const marked = useComputed(() => dropTargetId.value === id).value;
  if (!enabled || !isAllowed('agents.update')) return {};
  const dropHere = () => (draggedId === undefined ? undefined : reportsToDrop(draggedId, id, teamMembers()));

  function accept(event: DragEvent): void {
    if (!dropHere()) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'move';
    dropTargetId.value = id;
  }

  return {
    draggable: true,
    'data-drop-target': marked || undefined,
    onDragStart({ dataTransfer }: DragEvent): void {
      draggedId = id;
      if (!dataTransfer) return;
      dataTransfer.setData('text/plain', id);
      dataTransfer.effectAllowed = 'move';
    },
    onDragOver: accept,
    onDragLeave(event: DragEvent): void {
      if (!staysInside(event) && dropTargetId.peek() === id) dropTargetId.value = undefined;
    },
    onDrop(event: DragEvent): void {
      const drop = dropHere();
      endDrag();
      if (!drop) return;
      event.preventDefault();
      void moveAgent(drop);
    },
    onDragEnd: endDrag,
  };
}

function endDrag(): void {
  draggedId = undefined;
  dropTargetId.value = undefined;
}
