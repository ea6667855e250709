import { throwNotFound } from '../../../common/errors.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { stopOnPc, throwNotStopped } from '../../sync/far/live/stop-across-pcs.ts';
import { agentActivityOf, workEverywhere } from '../../turns/agent-activity.ts';
import { agentActivityLog } from '../../turns/journal/agent-activity-log.ts';
import type { Stop } from '../../turns/journal/why-ended.ts';
import { stopRun } from '../../turns/stop-run.ts';
import { activityForColleague } from '../../visibility/activity-for-colleague.ts';
import { endBegunWork } from '../../work-stop/end-stopped-work.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

export const listActivity: Handler<'agents.activity'> = (_, context) => {
  const { services } = context;
  const colleague = colleagueCallerOf(context);
  const entries = workEverywhere(services);
  return colleague ? activityForColleague(services, colleague.id, entries) : entries;
};

export const listRuns: Handler<'agents.runs'> = (params, { services }) =>
  services.runs.listTopLevel(services.agents.require(params.id).id, params.limit ?? 50, params.skip);

/** An agent's own turns come one after another, so here a time is enough to page by. */
export const getAgentLog: Handler<'agents.log'> = (params, { services }) => {
  const { id } = services.agents.require(params.id);
  const { runs, items, earlier } = agentActivityLog(services.db, id, { before: params.before });
  return { runs, items, ...(earlier && { before: runs[0]?.startedAt }) };
};

export const listRunItems: Handler<'runs.items'> = ({ runId }, { services }) =>
  services.runs.get(runId) ? services.runs.items(runId) : throwNotFound('Run', { runId });

type Target = { agentId: string; chatId: string };

export const cancelRun: Handler<'runs.cancel'> = async ({ runId, agentId, chatId }, context) => {
  const { services, scope } = context;
  const by = callingAgentId(scope) ?? personOfCall(context);
  const stop = { by, at: services.clock.now(), kind: 'turn' } as const;
  const over = await cancelRunAnywhere(services, runId, stop, agentId && chatId ? { agentId, chatId } : undefined);
  return over ? { ok: true } : throwNotFound('Run', { runId });
};

/** True when a run was stopped or is known to be over. */
async function cancelRunAnywhere(services: Services, runId: string, stop: Stop, target?: Target): Promise<boolean> {
  if (target) endBegunWork(services, target);
  const first = await stopRun(services, runId, stop);
  if (first === 'stopped') return true;

  const activity = agentActivityOf(services.bus);
  let unconfirmed = false;
  for (const place of placesToTry(services, runId, target)) {
    if (!place.deviceId) {
      if ((await stopRun(services, place.runId, stop)) === 'stopped') return true;
      activity.drop(place.runId);
    } else if (await stopOnPc(services, place.deviceId, place.runId, target)) {
      activity.drop(place.runId);
      return true;
    } else unconfirmed = true;
  }
  if (unconfirmed) throwNotStopped();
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
