import { signal } from '@preact/signals';
import { staysInside } from '../../controls/listen.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { updatePreferences } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';
import { osName } from '../../foundation/platform.ts';
import { offeredDestinations, railOrder } from './destinations.ts';
import { type DestinationKey, defaultRailOrder, droppedOn, isDefaultOrder } from './rail-order.ts';

const modifier = osName === 'mac' ? '⌥' : 'Alt+';

export const draggedKey = signal<DestinationKey | null>(null);
export const dropTarget = signal<{ key: DestinationKey; side: 'before' | 'after' } | null>(null);

export function canReorder(): boolean {
  return canCall('settings.update') && offeredDestinations.value.length > 1;
}

export function moveDestination(key: DestinationKey, step: 1 | -1): void {
  const target = neighbourOf(key, step);
  if (target) saveOrder(droppedOn(railOrder.value, key, target));
}

export function railMenu(key: DestinationKey): MenuSection[] {
  const move = (step: 1 | -1) => ({ disabled: !neighbourOf(key, step), onSelect: () => moveDestination(key, step) });
  return [
    {
      items: [
        { label: 'Move up', icon: 'arrow-up', hint: `${modifier}↑`, ...move(-1) },
        { label: 'Move down', icon: 'arrow-down', hint: `${modifier}↓`, ...move(1) },
      ],
    },
    {
      items: [
        {
          label: 'Reset order',
          icon: 'arrow-counter-clockwise',
          disabled: isDefaultOrder(railOrder.value),
          onSelect: () => saveOrder([...defaultRailOrder]),
        },
      ],
    },
  ];
}

export function railDragProps(key: DestinationKey) {
  return {
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent): void {
      draggedKey.value = key;
      dataTransfer?.setData('text/plain', key);
      if (dataTransfer) dataTransfer.effectAllowed = 'move';
    },
    onDragOver(event: DragEvent): void {
      const dragged = draggedKey.value;
      if (!dragged || dragged === key) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'move';
      const side = railOrder.value.indexOf(dragged) < railOrder.value.indexOf(key) ? 'after' : 'before';
      if (dropTarget.value?.key !== key) dropTarget.value = { key, side };
    },
    onDragLeave(event: DragEvent): void {
      if (!staysInside(event) && dropTarget.value?.key === key) dropTarget.value = null;
    },
    onDrop(event: DragEvent): void {
      event.preventDefault();
      const dragged = draggedKey.value;
      endDrag();
      if (dragged && dragged !== key) saveOrder(droppedOn(railOrder.value, dragged, key));
    },
    onDragEnd: endDrag,
  };
}

function neighbourOf(key: DestinationKey, step: 1 | -1): DestinationKey | undefined {
  return offeredDestinations.value[offeredDestinations.value.indexOf(key) + step];
}

function endDrag(): void {
  draggedKey.value = null;
  dropTarget.value = null;
}

function saveOrder(navOrder: DestinationKey[]): void {
  void runOrNotify(() => updatePreferences({ navOrder }), 'Could not save');
}
