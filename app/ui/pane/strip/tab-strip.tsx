import './tab-strip.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { coarsePointer, compactLayout } from '../../foundation/layout.ts';
import { isPcWindow, modKeyPrefix } from '../../foundation/platform.ts';
import { PaneSpace, type PlacedTab, placedKey, showByCommand, usePaneSpace } from '../pane-space.ts';
import { closeTab, moveTab, moveToSpace, newTab } from '../tabs/tab-actions.ts';
import { tabIdsOf } from '../tabs/tab-store.ts';
import { tabTitle, tabTooltip } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { tellBrowser, websiteOf } from '../websites/websites-here.ts';
import { goToTab } from '../websites/where-hands-are.ts';
import { scrollToShow, slotGap, stripLayout, stripSlots } from './strip-layout.ts';
import { TabIcon } from './tab-icon.tsx';
import { tabMenu } from './tab-menu.ts';

const draggedType = 'application/x-tamsel-tab';

interface TabStripProps {
  tabs: readonly PlacedTab[];
  /** The key of the tab in front. */
  shown: string;
  /** The id of the element that shows the tab. */
  bodyId: string;
}

/** Beside a chat, a line stands between its own tabs and the others. */
export function TabStrip({ tabs, shown, bodyId }: TabStripProps) {
  const space = usePaneSpace();
  const room = useRef<HTMLDivElement>(null);
  const view = useRef<HTMLDivElement>(null);
  const [roomWidth, setRoomWidth] = useState(0);
  const [resting, setResting] = useState(false);

  const ids = tabs.map(placedKey);
  const fitted = stripLayout(roomWidth - (compactLayout.value ? 44 : 28) - slotGap, ids.length);
  const held = useRef({ slots: stripSlots([], ids, false), layout: fitted });
  held.current = {
    slots: stripSlots(held.current.slots, ids, resting),
    layout: resting ? held.current.layout : fitted,
  };
  const { slots, layout } = held.current;
  const step = layout.slot + slotGap;
  const shownAt = slots.indexOf(shown);
  const elementId = (id: string) => `${bodyId}-${ids.indexOf(id)}`;

  useLayoutEffect(() => {
    const measure = () => setRoomWidth(room.current?.clientWidth ?? 0);
    const sizes = new ResizeObserver(measure);
    if (room.current) sizes.observe(room.current);
    measure();
    return () => sizes.disconnect();
  }, []);

  useLayoutEffect(() => {
    if (!view.current || resting) return;
    view.current.scrollLeft = scrollToShow(view.current.scrollLeft, layout.view, shownAt * step, layout.slot);
  }, [shownAt, step, layout.view, resting]);

  function onWheel(event: WheelEvent): void {
    event.preventDefault();
    const delta = Math.abs(event.deltaX) > Math.abs(event.deltaY) ? event.deltaX : event.deltaY;
    view.current?.scrollBy(Math.sign(delta) * step, 0);
  }

  function addTab(): void {
    setResting(false);
    newTab(space);
  }

  const wake = () => setResting(false);
  return (
    <div class="tab-strip">
      <div
        ref={room}
        onPointerEnter={({ pointerType }) => setResting(pointerType === 'mouse' && roomWidth > 0)}
        onPointerLeave={wake}
        onKeyDownCapture={wake}
        onDropCapture={wake}
      >
        {/* A tab list may hold nothing but tabs, so it owns them from here, without their close buttons. */}
        <div role="tablist" aria-label="Tabs" aria-owns={ids.map(elementId).join(' ')} />
        <div
          class="slots"
          ref={view}
          style={{ width: `${layout.view}px`, '--slot': `${layout.slot}px` }}
          onWheel={onWheel}
        >
          {slots.map((id) => {
            const at = ids.indexOf(id);
            const placed = tabs[at];
            if (!placed) return <div key={id} class="ghost" />;
            const { space: own, tab } = placed;
            return (
              <div key={id} class={tabs[at - 1] && tabs[at - 1]?.space !== own ? 'first-shared' : undefined}>
                <PaneSpace.Provider value={own}>
                  <StripTab tab={tab} selected={id === shown} elementId={elementId(id)} bodyId={bodyId} />
                </PaneSpace.Provider>
              </div>
            );
          })}
        </div>
        <IconButton
          icon="plus"
          size="small"
          label="New tab"
          title={isPcWindow ? `New tab (${modKeyPrefix}T)` : 'New tab'}
          onClick={addTab}
        />
      </div>
    </div>
  );
}

interface StripTabProps {
  tab: WorkspaceTab;
  selected: boolean;
  elementId: string;
  bodyId: string;
}

function StripTab({ tab, selected, elementId, bodyId }: StripTabProps) {
  const space = usePaneSpace();
  const title = tabTitle(tab);
  const page = websiteOf(tab);
  const place = () => tabIdsOf(space).indexOf(tab.id);

  function onKeyDown(event: KeyboardEvent): void {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    if (event.key === 'Delete') closeTab(tab.id, space);
    else if (step && event.shiftKey) moveTab(tab.id, place() + step, space);
    else if (step) showByCommand(step > 0 ? 'next-tab' : 'previous-tab');
    else return;
    event.preventDefault();
  }

  function onDrop(event: DragEvent): void {
    event.preventDefault();
    const [, from = '', id = ''] = /^(\S+) (.+)$/s.exec(event.dataTransfer?.getData(draggedType) ?? '') ?? [];
    if (from !== space) moveToSpace(id, from, space);
    moveTab(id, place(), space);
  }

  return (
    <div
      class={classes('pane-tab', selected && 'selected', page?.transient && 'transient')}
      {...useContextMenu(() => tabMenu(tab, space))}
    >
      <div
        role="tab"
        id={elementId}
        aria-selected={selected}
        aria-controls={bodyId}
        // An agent's tab is named by its text, behind the letters of an avatar.
        aria-label={tab.kind === 'agent' ? undefined : title}
        tabIndex={selected ? 0 : -1}
        title={tabTooltip(tab)}
        draggable={!coarsePointer.value}
        onClick={() => goToTab(tab.id, space)}
        // The middle button would start to scroll.
        onMouseDown={(event) => event.button === 1 && event.preventDefault()}
        onAuxClick={({ button }) => button === 1 && closeTab(tab.id, space)}
        onDblClick={() => page?.transient && tellBrowser({ action: 'keep', id: page.id })}
        onKeyDown={onKeyDown}
        onDragStart={({ dataTransfer }) => dataTransfer?.setData(draggedType, placedKey({ space, tab }))}
        onDragOver={(event) => event.dataTransfer?.types.includes(draggedType) && event.preventDefault()}
        onDrop={onDrop}
      >
        <TabIcon tab={tab} />
        <span class="ellipsis">{title}</span>
      </div>
      {(page?.audible || page?.muted) && (
        <IconButton
          icon={page.muted ? 'speaker-slash' : 'speaker-high'}
          size="small"
          iconSize={12}
          label={page.muted ? `Unmute ${title}` : `Mute ${title}`}
          title={page.muted ? 'Unmute tab' : 'Mute tab'}
          tabIndex={selected ? 0 : -1}
          onClick={() => tellBrowser({ action: 'mute', id: page.id })}
        />
      )}
      <IconButton
        icon="x"
        size="small"
        iconSize={12}
        label={`Close ${title}`}
        tabIndex={selected ? 0 : -1}
        onClick={() => closeTab(tab.id, space)}
      />
    </div>
  );
}
