import { StatusHost } from '../../controls/notices/status-host.tsx';
import { workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { WorkspacePane } from '../../pane/workspace-pane.tsx';
import { backButton } from '../header/cells.ts';
import { FrameHeader } from '../header/frame-header.tsx';
import './workspace-sheet.css';
import { useLayoutEffect, useRef } from 'preact/hooks';

const closeCell = backButton(() => (workspaceSheetOpen.value = false), 'Close browser');

export function WorkspaceSheet() {
  const sheet = useRef<HTMLElement>(null);
  useLayoutEffect(() => sheet.current?.querySelector('button')?.focus(), []);
  return (
    <section id="workspace" class="workspace-sheet" aria-label="Workspace" ref={sheet}>
      <FrameHeader zone="phone" title="Side pane" lead={closeCell} />
      <WorkspacePane />
      <StatusHost />
    </section>
  );
}
