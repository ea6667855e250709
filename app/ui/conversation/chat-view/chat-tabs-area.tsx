import { WorkspacePane } from '../../pane/workspace-pane.tsx';
import './chat-tabs-area.css';

/** On a phone the side pane lies over the messages. */
export function ChatTabsArea() {
  return (
    <section class="chat-tabs-area" aria-label="Workspace">
      <WorkspacePane />
    </section>
  );
}
