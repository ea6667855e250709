import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { readId, readOptionalId } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { Services } from '../../services.ts';
import { liveMirrors } from '../../sync/live-work-mirror.ts';
import { agentActivityOf } from '../../turns/agent-activity.ts';
import { is, nullable, takesOnly } from '../schema.ts';

type Target = { agentId: string; chatId: string };

const cancelParams = takesOnly(
  "Stops a run. With agentId and chatId, that agent's turn in the chat is stopped when this run is already over.",
  { runId: is.id, agentId: nullable(is.id), chatId: nullable(is.id) },
  ['runId'],
);

export function addCancelRun(registry: RpcRegistry): void {
  registry.add('runs.cancel', { agent: 'open', params: cancelParams }, async (params, { services }) => {
    const runId = readId(params, 'runId');
    const agentId = readOptionalId(params, 'agentId');
    const chatId = readOptionalId(params, 'chatId');
    const over = await cancelRunAnywhere(services, runId, agentId && chatId ? { agentId, chatId } : undefined);
    return over ? { ok: true } : throwNotFound('Run', { runId });
  });
}

/** Stops a run on this PC. "ended": it exists but was not running here. Nothing: it is unknown here. */
export async function stopRun({ dispatcher, runs }: Services, runId: string): Promise<'stopped' | 'ended' | undefined> {
  const run = runs.get(runId);
  const live =
    run?.status === 'running' ||
    run?.status === 'queued' ||
    dispatcher.activity().some((entry) => entry.runId === runId && !entry.deviceId);
  if (!live) return run && 'ended';
  return (await dispatcher.cancelRun(runId)) ? 'stopped' : 'ended';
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
