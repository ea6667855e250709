import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { coarsePointer } from '../../foundation/layout.ts';
import { placedKey, showByCommand, usePaneSpace } from '../pane-space.ts';
import { closeTab, moveTab, moveToSpace } from '../tabs/tab-actions.ts';
import { tabIdsOf } from '../tabs/tab-store.ts';
import { tabTitle, tabTooltip } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { tellBrowser, websiteOf } from '../websites/websites-here.ts';
import { goToTab } from '../websites/where-hands-are.ts';
import { TabIcon } from './tab-icon.tsx';
import { tabMenu } from './tab-menu.ts';

interface StripTabProps {
  tab: WorkspaceTab;
  selected: boolean;
  elementId: string;
  bodyId: string;
}

const draggedType = 'application/x-tamsel-tab';

export function StripTab({ tab, selected, elementId, bodyId }: StripTabProps) {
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
