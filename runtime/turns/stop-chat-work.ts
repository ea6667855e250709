import type { Services } from '../services.ts';
import { stopOnPc } from '../sync/far/live/stop-across-pcs.ts';
import { agentActivityOf } from './agent-activity.ts';
import { stopChatWorkHere } from './stop-chat-work-here.ts';

/** As `stopChatWorkHere`, on all of the person's PCs. Says whether each of them confirmed it. */
export async function stopChatWork(
  services: Services,
  chatId: string,
  agentId: string | undefined,
  by: string,
): Promise<boolean> {
  const work = agentActivityOf(services.bus)
    .of(chatId)
    .filter((entry) => entry.agentId === (agentId ?? entry.agentId));
  // One call would do, but a PC with an older app stops only the run that is named.
  const stopElsewhere = work.map(
    async ({ deviceId, runId }) => !deviceId || stopOnPc(services, deviceId, runId, { agentId, chatId, all: true }),
  );
  const [, ...confirmed] = await Promise.all([stopChatWorkHere(services, chatId, agentId, by), ...stopElsewhere]);
  return confirmed.every(Boolean);
}
