import { signal, useComputed } from '@preact/signals';
import { isAllowed } from '../../foundation/link/session.ts';
import { moveAgent } from '../menus/move-agent.ts';
import { teamMembers } from '../team-lists.ts';
import { reportsToDrop } from './reports-to-drop.ts';

let draggedId: string | undefined;
const dropTargetId = signal<string | undefined>(undefined);

/** What lets a row be dragged and dropped on. */
export function useTeamDrag(id: string, enabled = true) {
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
    onDragEnter: accept,
    onDragOver: accept,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent & { currentTarget: HTMLElement }): void {
      const inside = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
      if (!inside && dropTargetId.peek() === id) dropTargetId.value = undefined;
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
