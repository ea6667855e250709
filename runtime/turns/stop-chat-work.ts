import type { LiveActivity } from '../../common/records/activity.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { stopOnPc } from '../sync/far/live/stop-across-pcs.ts';
import { endBegunWork } from '../work-stop/end-stopped-work.ts';
import { agentActivityOf } from './agent-activity.ts';

/**
 * Stops the turns and parts that work in a chat, or those of one agent, with what they would take up again there, and ends
 * once they have. Says whether each of the person's other PCs that work there confirmed it. `held`: what they would take up
 * again waits for whoever stopped it, as in a call, where it may go on.
 */
export async function stopChatWork(
  services: Services,
  chatId: string,
  agentId: string | undefined,
  by: string,
  held?: true,
): Promise<boolean> {
  const { chats, clock, pcs, splits, turns, log, bus } = services;
  const stop = { by, at: clock.now(), kind: 'turn' } as const;
  const atWork = agentActivityOf(bus)
    .of(chatId)
    // Parts here are stopped with their group. Those of another PC may be all that shows of theirs.
    .filter((turn) => (turn.deviceId || !turn.split) && turn.agentId === (agentId ?? turn.agentId));
  const stopSplits = () => splits.stop({ conversationId: chatId, agentId }, by);
  const stopTurn = async ({ agentId: worker, deviceId, runId }: LiveActivity) => {
    if (deviceId) return stopOnPc(services, deviceId, runId, { agentId: worker, chatId, parts: true, held });
    await turns.cancelRun(runId, stop);
    return true;
  };
  if (!held) endBegunWork(services, { agentId, chatId });
  // Nothing shows of what waits on another PC to be tried again, nor of anything on one that is away.
  for (const { kind, memberId } of held ? [] : chats.members(chatId)) {
    const pcId = kind === 'agent' && memberId === (agentId ?? memberId) ? pcs.agentElsewhere(memberId) : undefined;
    if (!pcId || !pcs.isOwnPc(pcId) || atWork.some((turn) => turn.deviceId && turn.agentId === memberId)) continue;
    void stopOnPc(services, pcId, noRun, { agentId: memberId, chatId, parts: true });
  }
  const [confirmed] = await Promise.all([
    Promise.all(atWork.map(stopTurn)),
    guardedAsync(log, 'stopping the splits of a chat failed', stopSplits, { chatId }),
  ]);
  return confirmed.every(Boolean);
}

/** Older versions take no stop that names none. */
const noRun = '-';
