import { clamp } from '../../../../common/clamp.ts';
import { defaultPreferences, workspaceWidthRange } from '../../../../common/settings/settings.ts';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { WorkspacePane } from '../../pane/workspace-pane.tsx';
import { ColumnResize } from './column-resize.tsx';
import { paneFull, saveLayout, workspaceWidth } from './frame-layout.ts';
import './workspace-column.css';
import { useState } from 'preact/hooks';

const { min, max } = workspaceWidthRange;
/** It stands for half of what the sidebar leaves, until the person chooses a width. */
const defaultWidth = defaultPreferences.workspaceWidth;
const halfOfRest = '(100vw - 52px - var(--shown-sidebar) - var(--beside, 0px)) / 2';

export function WorkspaceColumn() {
  const [liveWidth, setLiveWidth] = useState<number>();
  const chosen = liveWidth ?? workspaceWidth.value;
  const isChosen = liveWidth !== undefined || ![0, defaultWidth].includes(chosen);
  const width = clamp(isChosen ? chosen : Math.round(innerWidth / 2), min, max);
  const style = { '--pane-width': isChosen ? `${width}px` : `min(${halfOfRest}, ${max}px)` };
  return (
    <section id="workspace" class="workspace-column" aria-label="Workspace" style={style}>
      <h2>Workspace</h2>
      <WorkspacePane />
      {paneFull.value ? (
        <StatusHost />
      ) : (
        <ColumnResize
          label="Resize workspace"
          width={width}
          min={min}
          max={max}
          defaultWidth={defaultWidth}
          direction={-1}
          onLive={setLiveWidth}
          onSave={(saved) => saveLayout({ workspaceWidth: saved })}
        />
      )}
    </section>
  );
}
