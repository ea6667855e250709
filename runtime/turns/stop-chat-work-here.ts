import { guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { agentActivityOf } from './agent-activity.ts';

/** Stops the turns and parts that work in a chat on this PC, or those of one agent, and ends when they have. */
export async function stopChatWorkHere(
  services: Services,
  chatId: string,
  agentId: string | undefined,
  by: string,
): Promise<void> {
  const turns = agentActivityOf(services.bus)
    .of(chatId)
    .filter((turn) => !turn.deviceId && !turn.split && turn.agentId === (agentId ?? turn.agentId));
  const stopSplits = () => services.splits.stop({ conversationId: chatId, agentId }, by);
  await Promise.all([
    ...turns.map(({ runId }) => services.turns.cancelRun(runId)),
    guardedAsync(services.log, 'stopping the splits of a chat failed', stopSplits, { chatId }),
  ]);
}
