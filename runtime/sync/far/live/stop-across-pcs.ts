// A person's Stop reaches the PC on which the turn runs.
import { errorText, OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { asObject, asText } from '../../../../common/json.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import type { Stop } from '../../../turns/journal/why-ended.ts';
import { stopRun } from '../../../turns/stop-run.ts';
import { endStoppedLines, hasTakenUp } from '../../../work-stop/end-stopped-lines.ts';
import { endBegunWork } from '../../../work-stop/end-stopped-work.ts';
import {
  type FarStop,
  forgetFarStops,
  keepFarStop,
  noteStopThere,
  tellFarStopsAgain,
} from '../../../work-stop/far-stops.ts';
import { callTimeoutMs } from './live-work-sender.ts';

export function throwNotStopped(): never {
  throw new OstrelError('unavailable', 'The PC that runs it did not stop it. Stop again in a moment.');
}

/**
 * Whether that PC confirmed the stop; if not, it hears of it as soon as it can, and so does whichever PC goes on with the
 * agent. `target`: the agent's later turns in the chat count too; with `parts`, all its work in the chat is stopped as well.
 * `held`: a call's record tells that PC what waits until somebody lets it go on.
 */
export async function stopOnPc(
  services: Services,
  deviceId: string,
  runId: string,
  target: { agentId?: string; chatId?: string; parts?: true; held?: true } = {},
): Promise<boolean> {
  const { devices, log, bus } = services;
  const agentId =
    target.agentId ??
    agentActivityOf(bus)
      .elsewhere()
      .find((entry) => entry.runId === runId)?.agentId;
  const forget = agentId && !target.held ? keepFarStop(services, { agentId, chatId: target.chatId, runId }) : () => {};
  try {
    const params = { runId, ...target };
    const answer = await devices.call(deviceId, 'sync.live.cancel', params, { timeoutMs: callTimeoutMs });
    const isStopped = asObject(answer).ok === true;
    if (isStopped) forget();
    return isStopped;
  } catch (error) {
    log.info('stop not forwarded', { peer: deviceId, runId, error: firstChars(errorText(error), 200) });
    tellFarStopsAgain(services, deviceId);
    return false;
  }
}

export async function stopForPc(services: Services, params: unknown, pcId: string): Promise<{ ok: boolean }> {
  const { runId, agentId, chatId, parts, lines, late, again, held } = asObject(params);
  if (again === true) {
    forgetFarStops(services, asText(agentId), asText(chatId));
    return { ok: true };
  }
  if (late === true) {
    const written = Array.isArray(lines) ? lines.map(asText) : [];
    const stop = { agentId: asText(agentId), chatId: asText(chatId), runId: asText(runId), lines: written };
    return stopLate(services, stop, pcId);
  }
  if (!asText(runId)) throwBadRequest('runId names the run to stop.');
  // First, or the end of one part starts the next.
  if (parts === true && asText(agentId) && asText(chatId)) {
    services.splits.stop({ agentId: asText(agentId), conversationId: asText(chatId) }, humanId);
  }
  const isHeld = held === true;
  const stop = stopElsewhere(services);
  const hadBegun =
    agentId && chatId && !isHeld ? endBegunWork(services, { agentId: asText(agentId), chatId: asText(chatId) }) : false;
  const first = await stopRun(services, asText(runId), stop, isHeld);
  if (first === 'stopped') return { ok: true };
  const inChat = agentId && chatId ? agentActivityOf(services.bus).of(asText(chatId)) : [];
  const later = inChat.filter(
    (entry) => !entry.deviceId && entry.agentId === agentId && !entry.split && entry.runId !== runId,
  );
  for (const entry of later)
    if ((await stopRun(services, entry.runId, stop, isHeld)) === 'stopped') return { ok: true };
  // All that could still run has been tried.
  return { ok: parts === true || hadBegun || (first === 'ended' && later.length === 0) };
}

/**
 * The stop may be from before the link came up, and the agent at newer work by now. One that works elsewhere was stopped there:
 * this PC may have to take it over.
 */
async function stopLate(services: Services, stop: Required<Omit<FarStop, 'from' | 'to'>>, pcId: string) {
  const { turns, runs, pcs } = services;
  const { agentId, chatId, runId, lines } = stop;
  if (agentId && pcs.agentElsewhere(agentId) === pcId) {
    noteStopThere(services, stop, pcId);
    return { ok: true };
  }
  const isMeant = (turn: LiveActivity) =>
    turn.runId === runId || (turn.agentId === agentId && hasTakenUp(services, turn.runId, lines));
  const meant = turns.activity().filter(isMeant);
  const endings = meant.map((turn) => turns.cancelRun(turn.runId, stopElsewhere(services)));
  const run = runId ? runs.get(runId) : undefined;
  if (run && !run.splitId) endBegunWork(services, { run, isMeant: ({ id }) => id === runId });
  await Promise.all(endings);
  if (agentId && chatId) endStoppedLines(services, agentId, chatId, lines);
  return { ok: true };
}

/** The other PC doesn't say who pressed there. */
function stopElsewhere({ clock }: Pick<Services, 'clock'>): Stop {
  return { by: systemId, at: clock.now(), kind: 'turn' };
}
