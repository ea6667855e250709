import { chatSpace } from '../../../../common/records/side-tabs.ts';
import { classes } from '../../controls/classes.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { fullAreaSpace } from '../../foundation/page-signals.ts';
import { WorkspacePane } from '../../pane/workspace-pane.tsx';
import './chat-tabs-area.css';

export function ChatTabsArea({ chatId }: { chatId: string }) {
  const space = chatSpace(chatId);
  const full = compactLayout.value || fullAreaSpace.value === space;
  return (
    <section class={classes('chat-tabs-area', full && 'full')} aria-label="Chat tabs">
      <WorkspacePane space={space} />
    </section>
  );
}
