import { IconButton } from '../../controls/button.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { isPcWindow, modKeyPrefix } from '../../foundation/platform.ts';
import { PaneSpace, type PlacedTab, placedKey, usePaneSpace } from '../pane-space.ts';
import { newTab } from '../tabs/tab-actions.ts';
import { StripTab } from './strip-tab.tsx';
import './tab-strip.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { scrollToShow, slotGap, stripLayout, stripSlots } from './strip-layout.ts';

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
