import { firstChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { decisionOutcome } from '../../../models/decisions/decision.ts';
import { boundWords } from '../../../models/helper-calls/bound-words.ts';
import type { Services } from '../../../services.ts';
import type { OverdueCall, TimeoutDecision } from '../../../tools/timeout-review.ts';
import { waitDecision } from '../../../tools/timeout-review.ts';

const waits = new Map([15, 30, 60, 120, 300, 600, 1800].map((seconds) => [`Wait ${seconds} seconds`, seconds]));
const abort = 'Abort';
const instruction =
  'I decide how many more seconds this call runs before I look again, or abort it. Elapsed time is no reason to abort: I abort a call whose output shows that it hangs or keeps failing, and give a call that is still working the time it needs. newOutputChars is what it printed since my last look.';

/** A wait holds at any confidence; an abort only when the model is sure. */
export async function decideToolTimeout(services: Services, call: OverdueCall): Promise<TimeoutDecision> {
  const { agent, tool, elapsedSeconds, timeoutSeconds, newOutputChars, output, signal } = call;
  const state = {
    stillRunning: true,
    tool,
    args: firstChars(JSON.stringify(call.args), 4000),
    elapsedSeconds,
    secondsSinceMyLastLook: call.secondsSinceLastLook ?? timeoutSeconds,
    newOutputChars,
    output,
    instruction,
  };
  const context = `Tool output (the call is still running):\n${JSON.stringify(state)}`;
  const decision = await services.decisions.decide({
    type: 'choice',
    purpose: 'other',
    bound: boundWords(services, agent.id),
    question: `As the subconscious of ${agent.name}: this tool call is still running – how many more seconds before I look again, or Abort?`,
    options: [...waits.keys(), abort],
    context,
    // Escapes can take it past the usual length, whose cut would cost the newest output and the instruction.
    contextChars: context.length,
    timeoutMs: 2 * minuteMs,
    signal,
  });
  const { choice = '', by } = decision;
  const seconds = waits.get(choice);
  if (seconds) return { action: 'wait', seconds, reason: `The decision model chose another ${seconds} seconds.`, by };
  if (choice === abort && decisionOutcome(decision) === 'choice')
    return { action: 'abort', reason: 'The decision model chose to abort.', by };
  return waitDecision(timeoutSeconds, by);
}
