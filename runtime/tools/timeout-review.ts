import { clamp } from '../../common/clamp.ts';
import type { JsonObject } from '../../common/json.ts';
import { endsPortion } from '../../common/portion.ts';
import { raceAbort } from '../../common/race-abort.ts';
import type { Agent } from '../../common/records/agent.ts';
import { maskStrings } from '../../common/redaction/mask-strings.ts';
import { cutText } from '../../common/text/cut-text.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { timeLimit } from '../../common/time/time-limit.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { maskText } from './pipeline/masking.ts';

/** A call that has run past its time. */
export interface OverdueCall {
  agent: Agent;
  tool: string;
  args: JsonObject;
  output: string;
  elapsedSeconds: number;
  timeoutSeconds: number;
  secondsSinceLastLook?: number;
  newOutputChars?: number;
  signal: AbortSignal;
}

export type TimeoutDecision = { reason: string; by?: string } & (
  | { action: 'abort' }
  | { action: 'wait'; seconds: number }
);

export const maxWaitSeconds = 1800;
const reviewMs = 2 * minuteMs;

/** A time-out ends nothing by itself: the companion looks at the call, and in doubt it runs on. */
export async function reviewTimeout(services: Services, runId: string, call: OverdueCall): Promise<TimeoutDecision> {
  const decision = checked(await askCompanion(services, call).catch(() => undefined), call.timeoutSeconds);
  decision.reason = cutText(maskText(services, decision.reason), 500) || 'Timeout reviewed.';
  const { tool, elapsedSeconds } = call;
  const data = {
    ...decision,
    tool,
    elapsedSeconds,
    summary: `${tool} passed its time (${decision.action}): ${decision.reason}`,
  };
  guarded(services.log, 'run item not journaled', () =>
    services.runs.item(runId, { kind: 'note', name: 'tool.timeout', data }),
  );
  return decision;
}

export function waitDecision(timeoutSeconds: number, by?: string): TimeoutDecision {
  const seconds = clamp(Math.ceil(timeoutSeconds), 1, maxWaitSeconds);
  const reason = 'No clear timeout decision came back; I let the call run and look again after the same time.';
  return { action: 'wait', seconds, reason, by };
}

async function askCompanion(services: Services, call: OverdueCall): Promise<TimeoutDecision> {
  const mask = (text: string) => maskText(services, text);
  const signal = timeLimit(reviewMs, call.signal);
  const output = endsPortion(mask(call.output), [0, 6000], (left) => `${left} earlier characters left out`);
  const shown = { ...call, args: maskStrings(call.args, mask), output, signal };
  return raceAbort(signal, services.subconscious.toolTimeout(shown));
}

function checked(decision: TimeoutDecision | undefined, timeoutSeconds: number): TimeoutDecision {
  if (decision?.action === 'abort') return { ...decision };
  const isWait =
    decision?.action === 'wait' &&
    Number.isInteger(decision.seconds) &&
    decision.seconds >= 1 &&
    decision.seconds <= maxWaitSeconds;
  return isWait ? { ...decision } : waitDecision(timeoutSeconds, decision?.by);
}
