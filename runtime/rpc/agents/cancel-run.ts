import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { liveMirrors } from '../../sync/live-work-mirror.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import type { Handler } from '../registrar.ts';

type Target = { agentId: string; chatId: string };

export const cancelRun: Handler<'runs.cancel'> = async ({ runId, agentId, chatId }, { services }) => {
  const over = await cancelRunAnywhere(services, runId, agentId && chatId ? { agentId, chatId } : undefined);
  return over ? { ok: true } : throwNotFound('Run', { runId });
};

/** Stops a run on this PC. "ended": it exists but was not running here. Nothing: it is unknown here. */
async function stopRun({ turns, runs }: Services, runId: string): Promise<'stopped' | 'ended' | undefined> {
  const run = runs.get(runId);
  const live =
    run?.status === 'running' ||
    run?.status === 'queued' ||
    turns.activity().some((entry) => entry.runId === runId && !entry.deviceId);
  if (!live) return run && 'ended';
  return (await turns.cancelRun(runId)) ? 'stopped' : 'ended';
}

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
    } else if (await liveMirrors.get(services)?.cancelOn(place.deviceId, place.runId, target)) {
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
  const deviceId = liveMirrors.get(services)?.deviceOf(runId);
  const inChat = target ? agentActivityOf(services.bus).of(target.chatId) : [];
  const later = inChat.filter((entry) => entry.agentId === target?.agentId && !entry.split && entry.runId !== runId);
  return deviceId ? [{ runId, deviceId }, ...later] : later;
}
