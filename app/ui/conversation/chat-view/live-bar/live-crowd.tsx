import type { ComponentChildren } from 'preact';
import { useId, useState } from 'preact/hooks';
import { Button, IconButton } from '../../../controls/button.tsx';
import { toastError } from '../../../controls/notices/toasts.ts';
import { authorName, chatRunAgents, runsInChat } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { anyLiveRunOpen, toggleLiveRuns } from './open-live-runs.ts';
import './live-crowd.css';

/** Many turns in one line, which opens to theirs. */
export function LiveCrowd({ chatId, children }: { chatId: string; children: ComponentChildren }) {
  const [names, listId] = [chatRunAgents(chatId).map(authorName), useId()];
  const parts = runsInChat(chatId).filter(({ split }) => split).length;
  const open = anyLiveRunOpen([chatId]);
  return (
    <>
      <div class="live-run">
        <IconButton
          icon={open ? 'caret-up' : 'caret-down'}
          size="small"
          iconSize={12}
          label={open ? 'Hide who works' : 'Show who works'}
          aria-expanded={open}
          aria-controls={listId}
          onClick={() => toggleLiveRuns([chatId])}
        />
        <span class="doing" title={names.join(', ')}>
          <span class="pulse" />
          <span class="ellipsis">
            {names.length > 1 ? (
              <>
                <b>{names.length} at work</b> · {names.join(', ')}
              </>
            ) : (
              <>
                <b>{names[0]}</b> · Works on {parts} parts at once
              </>
            )}
          </span>
        </span>
        {canCall('messages.stop') && <StopAllButton chatId={chatId} />}
      </div>
      <div id={listId} class="live-crowd">
        {open && children}
      </div>
    </>
  );
}

function StopAllButton({ chatId }: { chatId: string }) {
  const [stopping, setStopping] = useState(false);

  async function stopAll(): Promise<void> {
    setStopping(true);
    await rpc
      .call('messages.stop', { conversationId: chatId })
      .catch((error) => toastError(error, 'Could not stop them'));
    setStopping(false);
  }

  return (
    <Button variant="ghost" icon="stop-circle" title="Stop all who work here" disabled={stopping} onClick={stopAll}>
      {stopping ? 'Stopping…' : 'Stop all'}
    </Button>
  );
}
