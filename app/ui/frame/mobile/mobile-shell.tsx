import './mobile-shell.css';
import './tab-bar.css';
import { useEffect, useRef } from 'preact/hooks';
import { Badge } from '../../controls/badge.tsx';
import { classes } from '../../controls/classes.ts';
import { ErrorBoundary } from '../../controls/error-boundary.tsx';
import { Icon } from '../../controls/icon.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { feedbackCells } from '../../feedback/key/feedback-cells.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { paletteOpen, workspaceHasNewTab, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { navigate, route } from '../../foundation/routes/router.ts';
import { isCurrent, offeredDestinations, railDestinations } from '../destinations/destinations.ts';
import { backButton, type Cell, searchCell } from '../header/cells.ts';
import { FrameHeader } from '../header/frame-header.tsx';
import { ProfileButton } from '../profile/profile-button.tsx';
import { UpdateSlot } from '../update/update-slot.tsx';
import { areaTitles } from '../views/areas.ts';
import type { PhoneView } from '../views/view.ts';
import { phoneView, viewTitle } from '../views/views.tsx';

const LazyGestures = lazyView(async () => (await import('./screen-gestures.tsx')).ScreenGestures);
const LazySheet = lazyView(async () => (await import('./workspace-sheet.tsx')).WorkspaceSheet);

const paletteCell: Cell = {
  id: 'search',
  icon: 'magnifying-glass',
  label: 'Search',
  onClick: () => (paletteOpen.value = true),
};

/** One column: a list over the tab bar, or a detail pushed over both. */
export function MobileShell() {
  const screen = useRef<HTMLElement>(null);
  const view = phoneView(route.value);
  const pushed = view.pushed || view.back !== undefined;

  useEffect(() => {
    workspaceSheetOpen.value = false;
  }, [route.value]);

  return (
    <div class={classes('mobile-shell', pushed && 'pushed', view.pushed && 'own-header')}>
      {!view.pushed && <MobileTopBar key={view.key} view={view} />}
      <main id="main" ref={screen}>
        <ErrorBoundary key={view.key}>{view.body}</ErrorBoundary>
        {!workspaceSheetOpen.value && <StatusHost />}
        <LazyGestures screen={screen} view={view} pulls={!pushed && !isPcWindow} />
      </main>
      {!pushed && <TabBar />}
      {workspaceSheetOpen.value && <LazySheet />}
    </div>
  );
}

function MobileTopBar({ view: { header, title, back } }: { view: PhoneView }) {
  const { search, cells = [] } = header?.() ?? {};
  return (
    <FrameHeader
      zone="phone"
      title={title ?? viewTitle(route.value)}
      lead={back && backButton(() => navigate({ view: back }), back === 'settings' ? 'All settings' : undefined)}
      search={search}
      cells={[
        { id: 'update', slot: <UpdateSlot compact /> },
        search ? searchCell(search) : paletteCell,
        ...cells.filter(({ id }) => id !== 'search'),
        ...(canCall('tabs.get') ? [browserCell()] : []),
        ...feedbackCells(),
        { id: 'profile', slot: <ProfileButton size={30} placement="bottom-end" /> },
      ]}
    />
  );
}

function browserCell(): Cell {
  return {
    id: 'browser',
    icon: 'browsers',
    label: 'Side pane',
    badge: workspaceHasNewTab.value ? 'dot' : undefined,
    onClick: () => (workspaceSheetOpen.value = true),
  };
}

/** Shown once there is more than one place to go. */
function TabBar() {
  const keys = offeredDestinations.value;
  if (keys.length < 2) return null;
  return (
    <nav class="tab-bar" aria-label="Main" style={{ '--tabs': keys.length }}>
      {keys.map((key) => {
        const { icon, open, badge } = railDestinations[key];
        const count = badge?.() ?? 0;
        return (
          <button
            key={key}
            type="button"
            data-nav={key}
            aria-current={isCurrent(key) ? 'page' : undefined}
            onClick={open}
          >
            <Icon name={icon} size={22} />
            {areaTitles[key]}
            <Badge count={count} label={`${count} in ${areaTitles[key]}`} />
          </button>
        );
      })}
    </nav>
  );
}
