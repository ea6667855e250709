import { clamp } from '../../../../common/clamp.ts';
import { workspaceWidthRange } from '../../../../common/settings/defaults.ts';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { WorkspacePane } from '../../pane/workspace-pane.tsx';
import { ColumnResize } from './column-resize.tsx';
import { paneFull, saveLayout, workspaceWidth } from './frame-layout.ts';
import './workspace-column.css';
import { useState } from 'preact/hooks';

const { min, max } = workspaceWidthRange;
const defaultWidth = 400;

export function WorkspaceColumn() {
  const [liveWidth, setLiveWidth] = useState<number>();
  const width = liveWidth ?? clamp(workspaceWidth.value || defaultWidth, min, max);
  return (
    <section id="workspace" class="workspace-column" aria-label="Workspace" style={{ '--pane-width': `${width}px` }}>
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
