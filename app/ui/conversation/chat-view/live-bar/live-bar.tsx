import './live-bar.css';
import { elapsedLabel } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { authorName, runsInChat } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { liveRunText } from '../../live-run-text.ts';
import { StopRunButton } from './stop-run-button.tsx';

const clockMs = 30_000;

/** Who works in this chat right now. Without a link nobody can tell, or stop them. */
export function LiveBar({ chatId }: { chatId: string }) {
  const runs = runsInChat(chatId);
  if (runs.length === 0 || !rpc.isOpen) return null;
  return (
    <div role="status" aria-label="Working now">
      {runs.map((run) => (
        <div key={run.runId} class="live-run">
          <span class="pulse" />
          <span class="ellipsis">
            <b>{authorName(run.agentId)}</b> · {liveRunText(run)}
          </span>
          <Elapsed since={run.startedAt} />
          {canCall('runs.cancel') && <StopRunButton runId={run.runId} agentId={run.agentId} chatId={chatId} />}
        </div>
      ))}
    </div>
  );
}

function Elapsed({ since }: { since: number }) {
  return <time>· {elapsedLabel(since, useNow(clockMs))}</time>;
}
