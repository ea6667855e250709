import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { stopOnPc } from '../../sync/far/live/stop-across-pcs.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import { stopRun } from '../../turns/stop-run.ts';
import type { Handler } from '../registrar.ts';

type Target = { agentId: string; chatId: string };

export const cancelRun: Handler<'runs.cancel'> = async ({ runId, agentId, chatId }, { services }) => {
  const over = await cancelRunAnywhere(services, runId, agentId && chatId ? { agentId, chatId } : undefined);
  return over ? { ok: true } : throwNotFound('Run', { runId });
};

/** True when a run was stopped or is known to be over. */
async function cancelRunAnywhere(services: Services, runId: string, target?: Target): Promise<boolean> {
  const first = await stopRun(services, runId);
  if (first === 'stopped') return true;

  const activity = agentActivityOf(services.bus);
  let unconfirmed = false;
  for (const place of placesToTry(services, runId, target)) {
    if (!place.deviceId) {
      if ((await stopRun(services, place.runId)) === 'stopped') return true;
      activity.drop(place.runId);
    } else if (await stopOnPc(services, place.deviceId, place.runId, target)) {
      activity.drop(place.runId);
      return true;
    } else unconfirmed = true;
  }
  if (unconfirmed) throw new OstrelError('unavailable', 'The PC that runs it did not stop it. Stop again in a moment.');
  if (!target && first !== 'ended') return false;
  activity.drop(runId);
  return true;
}

/** The linked PC that has the run, then the turns that followed it in the target's chat. */
function placesToTry(services: Services, runId: string, target?: Target): { runId: string; deviceId?: string }[] {
  const activity = agentActivityOf(services.bus);
  const deviceId = activity.elsewhere().find((entry) => entry.runId === runId)?.deviceId;
  const inChat = target ? activity.of(target.chatId) : [];
  const later = inChat.filter((entry) => entry.agentId === target?.agentId && !entry.split && entry.runId !== runId);
  return deviceId ? [{ runId, deviceId }, ...later] : later;
}
