// A person's Stop reaches the PC on which the turn runs.
import { errorText, OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { humanId } from '../../../../common/ids.ts';
import { asObject, asText } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { agentActivityOf } from '../../../turns/agent-activity.ts';
import { stopRun } from '../../../turns/stop-run.ts';
import { callTimeoutMs } from './live-work-sender.ts';

export function throwNotStopped(): never {
  throw new OstrelError('unavailable', 'The PC that runs it did not stop it. Stop again in a moment.');
}

/**
 * Whether that PC confirmed the stop. `target`: the agent's later turns in the chat count too; with `parts`, all its split
 * work in the chat is stopped as well.
 */
export async function stopOnPc(
  { devices, log }: Pick<Services, 'devices' | 'log'>,
  deviceId: string,
  runId: string,
  target: { agentId?: string; chatId?: string; parts?: true } = {},
): Promise<boolean> {
  try {
    const params = { runId, ...target };
    return asObject(await devices.call(deviceId, 'sync.live.cancel', params, { timeoutMs: callTimeoutMs })).ok === true;
  } catch (error) {
    log.info('stop not forwarded', { peer: deviceId, runId, error: firstChars(errorText(error), 200) });
    return false;
  }
}

export async function stopForPc(services: Services, params: unknown): Promise<{ ok: boolean }> {
  const { runId, agentId, chatId, parts } = asObject(params);
  if (!asText(runId)) throwBadRequest('runId names the run to stop.');
  // First, or the end of one part starts the next.
  if (parts === true && asText(agentId) && asText(chatId)) {
    services.splits.stop({ agentId: asText(agentId), conversationId: asText(chatId) }, humanId);
  }
  const first = await stopRun(services, asText(runId));
  if (first === 'stopped') return { ok: true };
  const inChat = agentId && chatId ? agentActivityOf(services.bus).of(asText(chatId)) : [];
  const later = inChat.filter(
    (entry) => !entry.deviceId && entry.agentId === agentId && !entry.split && entry.runId !== runId,
  );
  for (const entry of later) if ((await stopRun(services, entry.runId)) === 'stopped') return { ok: true };
  // All that could still run has been tried.
  return { ok: parts === true || (first === 'ended' && later.length === 0) };
}
