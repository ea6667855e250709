import { Badge } from '../../controls/badge.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { paneFull, toggleWorkspace, workspaceOpen } from './frame-layout.ts';
import './desktop-frame.css';
import { computed, signal } from '@preact/signals';
import { clamp } from '../../../../common/clamp.ts';
import { defaultPreferences, sidebarWidthRange } from '../../../../common/settings/settings.ts';
import { ErrorBoundary } from '../../controls/error-boundary.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { LazyFeedbackKey } from '../../feedback/key/feedback-cells.tsx';
import { chatsWithNewTabs, workspaceHasNewTab } from '../../foundation/page-signals.ts';
import { activeChatId, route } from '../../foundation/routes/router.ts';
import { FrameHeader, type HeaderProps } from '../header/frame-header.tsx';
import type { View } from '../views/view.ts';
import { mainView, sidebarView } from '../views/views.tsx';
import { saveLayout, sidebarOpen, sidebarWidth } from './frame-layout.ts';
import { Rail } from './rail.tsx';

const ColumnResize = lazyView(async () => (await import('./column-resize.tsx')).ColumnResize);
const WorkspaceColumn = lazyView(async () => (await import('./workspace-column.tsx')).WorkspaceColumn);

const { min, max } = sidebarWidthRange;
const defaultWidth = defaultPreferences.sidebarWidth;

const liveWidth = signal<number | undefined>(undefined);
const shownWidth = computed(() => liveWidth.value ?? clamp(sidebarWidth.value || defaultWidth, min, max));

export function DesktopFrame() {
  return (
    <div
      class={classes(
        'app-frame',
        !sidebarOpen.value && 'sidebar-closed',
        workspaceOpen.value && 'with-pane',
        paneFull.value && 'pane-full',
      )}
      style={{ '--sidebar-width': `${sidebarOpen.value ? shownWidth.value : 0}px` }}
    >
      <Rail />
      {sidebarOpen.value && <Sidebar />}
      <MainSlot />
      <WorkspaceCell />
      <FeedbackCell />
      {workspaceOpen.value && <WorkspaceColumn />}
    </div>
  );
}

function Sidebar() {
  return (
    <aside class="sidebar" aria-label="Sidebar">
      <ViewSlot view={sidebarView(route.value)} zone="side" />
      <SidebarResize />
    </aside>
  );
}

function SidebarResize() {
  return (
    <ColumnResize
      label="Resize sidebar"
      width={shownWidth.value}
      min={min}
      max={max}
      defaultWidth={defaultWidth}
      onLive={(width) => (liveWidth.value = width)}
      onSave={(width) => saveLayout({ sidebarWidth: width })}
    />
  );
}

function WorkspaceCell() {
  const open = workspaceOpen.value;
  const hasNewTab = workspaceHasNewTab.value || chatsWithNewTabs.value.includes(activeChatId.value ?? '');
  return (
    <div class="workspace-cell" data-cell="workspace">
      <IconButton
        icon="browsers"
        iconSize={18}
        label="Side pane"
        title={open ? 'Hide side pane' : 'Show side pane'}
        pressed={open}
        aria-controls={open ? 'workspace' : undefined}
        aria-expanded={open}
        onClick={toggleWorkspace}
      >
        <Badge count={hasNewTab ? 'dot' : 0} label="New tab" />
      </IconButton>
    </div>
  );
}

function FeedbackCell() {
  return feedbackAvailable() ? (
    <div class="feedback-cell" data-cell="feedback">
      <LazyFeedbackKey />
    </div>
  ) : null;
}

function MainSlot() {
  return (
    <main id="main">
      <ViewSlot view={mainView(route.value)} zone="main" />
      {!paneFull.value && <StatusHost />}
    </main>
  );
}

function ViewSlot({ view, zone }: { view: View; zone: HeaderProps['zone'] }) {
  return (
    <ErrorBoundary key={view.key}>
      {view.header && <FrameHeader zone={zone} {...view.header()} />}
      {view.body}
    </ErrorBoundary>
  );
}
