import { useState } from 'preact/hooks';
import { Button } from '../controls/button.tsx';
import { toastError } from '../controls/notices/toasts.ts';
import { authorName } from '../data/organisation.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

/** How long a stopped run may take to leave the bar. */
const settleMs = 5000;

export function StopRunButton({
  variant = 'ghost',
  background,
  ...run
}: ShownRun & { variant?: 'ghost' | 'secondary'; background?: boolean }) {
  const [stopping, setStopping] = useState(false);
  const name = background ? `what ${authorName(run.agentId)} left running` : authorName(run.agentId);

  async function stop(): Promise<void> {
    setStopping(true);
    const stopped = await cancelRun(run);
    setTimeout(() => setStopping(false), stopped ? settleMs : 0);
  }

  return (
    <Button
      variant={variant}
      icon="stop-circle"
      title={background ? `Stop ${name}` : `Stop ${name} now – others keep working`}
      aria-label={`${stopping ? 'Stopping' : 'Stop'} ${name}`}
      disabled={stopping}
      onClick={stop}
    >
      {stopping ? 'Stopping…' : 'Stop'}
    </Button>
  );
}

/** Agent and chat let the runtime stop the turn that followed, when the shown one has just ended. */
interface ShownRun {
  runId: string;
  agentId: string;
  chatId?: string;
}

async function cancelRun({ runId, agentId, chatId }: ShownRun): Promise<boolean> {
  try {
    // A colleague stops what the agent does in a chat of theirs, and no turn by its id.
    if (chatId && !canCall('runs.cancel')) await rpc.call('messages.stop', { conversationId: chatId, agentId });
    else await rpc.call('runs.cancel', { runId, agentId, chatId });
    return true;
  } catch (error) {
    toastError(error, `Could not stop ${authorName(agentId)}`);
    return false;
  }
}
