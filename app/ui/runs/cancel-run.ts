import { toastError } from '../controls/notices/toasts.ts';
import { authorName } from '../data/organisation.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

/** Agent and chat let the runtime stop the turn that followed, when the shown one has just ended. */
export interface ShownRun {
  runId: string;
  agentId: string;
  chatId?: string;
}

export async function cancelRun({ runId, agentId, chatId }: ShownRun): Promise<boolean> {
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
