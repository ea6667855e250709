import { isDeepStrictEqual } from 'node:util';
import { errorText } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, tryParseJson } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { answerObject } from '../../../models/helper-calls/answer-object.ts';
import type { StructuredAnswer, StructuredRunner } from '../../../models/helper-calls/structured-runner.ts';
import { cachedTokens } from '../../../models/http/usage-tally.ts';
import type { Services } from '../../../services.ts';
import { subconsciousId } from '../author.ts';
import { logQuietly } from '../quietly.ts';
import { companionTools } from './companion-tools.ts';
import { HitTable } from './hit-table.ts';
import { loopAnswer } from './loop-answer.ts';
import type { CompanionTool, LoopContext, LoopEnd, LoopRequest, LoopResult } from './loop-context.ts';
import { noToolCall } from './loop-context.ts';
import { loopOpening, loopSystemText, stepPrompt, stepSchema } from './loop-prompts.ts';

const maxPromptChars = 400_000;
const maxOutputChars = 4000;
const maxFailures = 2;
const reminder = 'My reply is one JSON object: {"why":"…","tool":"…","args":"{…}"}.';
const repeatedText = 'Nothing changed since I made this same call. I act on what I have, or end with done.';

/** The companion's own small tool loop, bounded in steps, prompt size, time and failures. It always gives a result. */
export async function runSubconscious(
  services: Services,
  runner: StructuredRunner | undefined,
  request: LoopRequest,
  tools: readonly CompanionTool[] = companionTools,
): Promise<LoopResult> {
  const { clock, log } = services;
  const { agent, budgetMs = 90 * secondMs } = request;
  const startedAt = clock.now();
  const context: LoopContext = {
    ...request,
    services,
    signal: timeLimit(budgetMs, request.signal),
    steps: [],
    hits: new HitTable(services),
    told: [],
    refusedOnce: new Set(),
    used: 0,
    cached: 0,
  };
  const ended = runner && takeSteps(context, runner, tools, startedAt + budgetMs);
  const end = ended ? ((await ended.catch(logQuietly(log, 'subconscious run failed'))) ?? 'failed') : 'no-model';
  const { trace, answer } = loopAnswer(context);
  const tally = { end, steps: context.steps.length, used: context.used, cached: context.cached };
  log.info('subconscious run ended', {
    agentId: agent.id,
    ...tally,
    calls: trace.calls.length,
    ms: clock.now() - startedAt,
  });
  return { trace, answer, ...tally };
}

async function takeSteps(
  context: LoopContext,
  runner: StructuredRunner,
  tools: readonly CompanionTool[],
  endsAt: number,
): Promise<LoopEnd> {
  const { services, signal, steps, maxSteps = 8, stepMs = 3 * minuteMs } = context;
  const { clock, log } = services;
  const system = loopSystemText(context, tools);
  if (!system) return 'no-prompt';
  const opening = await loopOpening(context);
  const fixed = { purpose: subconsciousId, system, schema: stepSchema(tools), temperature: 0.2 };
  let promptChars = system.length;
  let failures = 0;

  for (let step = 1; step <= maxSteps; step++) {
    const prompt = stepPrompt(context, opening, maxSteps - step + 1);
    promptChars += prompt.length;
    if (signal.aborted || promptChars > maxPromptChars) return 'budget';
    context.saw = prompt;
    const deadlineMs = Math.max(1, Math.min(stepMs, endsAt - clock.now()));
    const asked = runner({ ...fixed, prompt, deadlineMs, signal: timeLimit(deadlineMs, signal) });
    const answer = await asked.catch(logQuietly(log, 'subconscious model failed', { step }));
    context.used += (answer?.usage?.inputTokens ?? 0) + (answer?.usage?.outputTokens ?? 0);
    context.cached += cachedTokens(answer?.usage);
    if (!answer && signal.aborted) return 'budget';

    const call = answer && toolCallOf(answer);
    if (!call) {
      if (answer) log.debug('subconscious answer was no tool call', { step });
      if (answer) steps.push({ tool: noToolCall, args: '{}', output: reminder });
      if (++failures >= maxFailures) return 'failed';
      continue;
    }
    const made = { tool: call.tool, args: JSON.stringify(call.args), output: await runTool(context, tools, call) };
    log.debug('subconscious step', { step, tool: made.tool, chars: made.output.length });
    const isRepeat = !context.finish && steps.some((earlier) => isDeepStrictEqual(earlier, made));
    steps.push(isRepeat ? { ...made, output: repeatedText } : made);
    if (context.finish) return 'done';
    if (isRepeat && ++failures >= maxFailures) return 'steps';
  }
  return 'steps';
}

function toolCallOf(answer: StructuredAnswer): { tool: string; args: JsonObject } | undefined {
  const { tool, args: given = {} } = answerObject(answer) ?? {};
  const args = typeof given === 'string' ? tryParseJson(given.trim() || '{}') : given;
  return typeof tool === 'string' && args !== undefined ? { tool, args: asObject(args) } : undefined;
}

async function runTool(
  context: LoopContext,
  tools: readonly CompanionTool[],
  call: { tool: string; args: JsonObject },
) {
  const run = async () => tools.find(({ name }) => name === call.tool)?.run(call.args, context);
  const output = await run().catch((error) => `${call.tool} failed: ${errorText(error)}`);
  return cutText(context.services.secrets.redact(output ?? `Unknown tool ${call.tool}.`), maxOutputChars);
}
