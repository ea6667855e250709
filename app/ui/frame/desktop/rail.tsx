import { UsageMeter } from '../usage-meter.tsx';
import './rail.css';
import { Badge } from '../../controls/badge.tsx';
import { IconButton } from '../../controls/button.tsx';
import { Lazy } from '../../controls/lazy.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { isCurrent, offeredDestinations, railDestinations } from '../destinations/destinations.ts';
import type { DestinationKey } from '../destinations/rail-order.ts';
import { firstCells } from '../header/cells.ts';
import { ProfileButton } from '../profile/profile-button.tsx';
import { UpdateSlot } from '../update/update-slot.tsx';
import { areaTitles } from '../views/areas.ts';
import { sidebarOpen, toggleSidebar } from './frame-layout.ts';

const reorder = new Lazy(() => import('../destinations/reorder-rail.ts'));

export function Rail() {
  return (
    <nav class="rail" aria-label="Main">
      <header>
        {!(sidebarOpen.value && firstCells.value.side) && (
          <IconButton
            icon="sidebar-simple"
            iconSize={18}
            label={sidebarOpen.value ? 'Hide sidebar' : 'Show sidebar'}
            onClick={toggleSidebar}
          />
        )}
      </header>
      {offeredDestinations.value.map((key) => (
        <RailItem key={key} id={key} />
      ))}
      <footer>
        <UpdateSlot />
        <UsageMeter />
        <ProfileButton size={26} placement="right-end" />
      </footer>
    </nav>
  );
}

function RailItem({ id }: { id: DestinationKey }) {
  const { icon, open, badge } = railDestinations[id];
  const label = areaTitles[id];
  const count = badge?.() ?? 0;
  const order = reorder.get();
  const menuHandlers = useContextMenu(() => order?.railMenu(id) ?? []);

  function onKeyDown(event: KeyboardEvent): void {
    if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
    event.preventDefault();
    order?.moveDestination(id, event.key === 'ArrowUp' ? -1 : 1);
  }

  const reordering = order?.canReorder() && {
    ...menuHandlers,
    ...order.railDragProps(id),
    onKeyDown,
    'aria-keyshortcuts': 'Alt+ArrowUp Alt+ArrowDown',
  };
  return (
    <IconButton
      class={order?.draggedKey.value === id ? 'dragging' : undefined}
      icon={icon}
      iconSize={18}
      label={label}
      aria-label={count > 0 ? `${label}, ${count}` : label}
      pressed={isCurrent(id)}
      aria-current={isCurrent(id) ? 'page' : undefined}
      data-nav={id}
      data-drop={order?.dropTarget.value?.key === id ? order.dropTarget.value.side : undefined}
      onClick={open}
      {...reordering}
    >
      <Badge count={count} label={`${count} in ${label}`} />
    </IconButton>
  );
}
