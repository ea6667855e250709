import { guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { stopOnPc } from '../sync/far/live/stop-across-pcs.ts';
import { agentActivityOf } from './agent-activity.ts';

/** Stops the turns and parts that work in a chat, or those of one agent, and gives the agents once they have ended. */
export async function stopChatWork(
  services: Services,
  chatId: string,
  agentId: string | undefined,
  by: string,
): Promise<string[]> {
  const turns = agentActivityOf(services.bus)
    .of(chatId)
    // Parts here are stopped with their group. Those of another PC may be all that shows of theirs.
    .filter((turn) => (turn.deviceId || !turn.split) && turn.agentId === (agentId ?? turn.agentId));
  const stopSplits = () => services.splits.stop({ conversationId: chatId, agentId }, by);
  await Promise.all([
    ...turns.map((turn) =>
      turn.deviceId
        ? stopOnPc(services, turn.deviceId, turn.runId, { agentId: turn.agentId, chatId, parts: true })
        : services.turns.cancelRun(turn.runId),
    ),
    guardedAsync(services.log, 'stopping the splits of a chat failed', stopSplits, { chatId }),
  ]);
  return turns.map((turn) => turn.agentId);
}
