import type { LiveActivity } from '../../common/records/activity.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { stopOnPc } from '../sync/far/live/stop-across-pcs.ts';
import { endBegunWork } from '../work-stop/end-stopped-work.ts';
import { agentActivityOf } from './agent-activity.ts';

/**
 * Stops the turns and parts that work in a chat, or those of one agent, and ends once they have. Says whether each of the
 * person's other PCs that work there confirmed it.
 */
export async function stopChatWork(
  services: Services,
  chatId: string,
  agentId: string | undefined,
  by: string,
): Promise<boolean> {
  const turns = agentActivityOf(services.bus)
    .of(chatId)
    // Parts here are stopped with their group. Those of another PC may be all that shows of theirs.
    .filter((turn) => (turn.deviceId || !turn.split) && turn.agentId === (agentId ?? turn.agentId));
  endBegunWork(services, { agentId, chatId });
  const stopSplits = () => services.splits.stop({ conversationId: chatId, agentId }, by);
  const stopTurn = async ({ agentId: worker, deviceId, runId }: LiveActivity) => {
    if (deviceId) return stopOnPc(services, deviceId, runId, { agentId: worker, chatId, parts: true });
    await services.turns.cancelRun(runId);
    return true;
  };
  const [confirmed] = await Promise.all([
    Promise.all(turns.map(stopTurn)),
    guardedAsync(services.log, 'stopping the splits of a chat failed', stopSplits, { chatId }),
  ]);
  return confirmed.every(Boolean);
}
