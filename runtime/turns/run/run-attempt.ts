import { errorData } from '../../../common/error-data.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asNumber, type JsonObject } from '../../../common/json.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import { freeName } from '../../../common/text/free-name.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineEvent, ToolStart } from '../../engines/contract/engine-event.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { learnTool } from '../../tools/offer/learned-tools.ts';
import { callKey } from '../../tools/pipeline/call-journal.ts';
import { stoppedBeforeCall } from '../../tools/pipeline/run-pipeline.ts';
import { maxWaitSeconds, reviewTimeout } from '../../tools/timeout-review.ts';
import type { ToolCaller } from '../../tools/tool-context.ts';
import type { ToolRegistry } from '../../tools/tool-registry.ts';
import { errorResult, type ToolCallResult } from '../../tools/tool-result.ts';
import { toolNameOf } from '../../tools/wire-names.ts';
import { type Stays, staysBeside } from '../answer/stays-beside.ts';
import { turnInput } from '../input/turn-input.ts';
import { engineFolder } from '../presence/work-folder.ts';
import { AttemptBooking } from '../pricing/book-attempt.ts';
import { withCurrentPick } from '../route/route-plan.ts';
import { openSession } from '../sessions/open-session.ts';
import { Brakes } from './brakes.ts';
import { withTrace } from './companion-steps.ts';
import { EngineEvents } from './engine-events.ts';
import type { SleepWatch } from './sleep-watch.ts';
import type { Turn } from './turn.ts';

const defaultTimeoutSeconds = 600;
const tellWaitMs = 10 * secondMs;

export interface Attempt extends EngineResult {
  toolCalls: number;
  /** Its session could not go on; a fresh one may. */
  again?: boolean;
  /** Every account that could run the work has failed it, so it says nothing about the work. */
  accountsFailed?: boolean;
  /** After its failure no account can run the work, which now waits for one. */
  held?: boolean;
  /** The person is asked whether another model may do the work, and needs no line of failure beside that. */
  asked?: boolean;
  /** The lines that came in before the engine began are for another model. */
  pickedAnew?: boolean;
  /** This PC slept meanwhile, or just before. */
  mayHaveSlept?: boolean;
}

/** Runs the engine once on the turn's route. Whatever the engine does, this gives a result, and hears no more of it after. */
export async function runAttempt(services: Services, turn: Turn, sleep: SleepWatch): Promise<Attempt> {
  const { runId, route, work } = turn;
  const { log } = services;
  const engine = services.engines.get(route.engine);
  const { cwd, closedFolder } = engineFolder(services, turn, engine);
  const input = await turnInput(services, turn);
  // From here on only lines come in that are steered.
  if (withCurrentPick(services, work, turn.plan) !== turn.plan)
    return { text: '', stop: 'interrupted', toolCalls: 0, pickedAnew: true };
  const session = await openSession(services, turn, engine, input);
  if (turn.signal.aborted) {
    guarded(log, 'saving the session failed', () => session.close({ text: '', stop: 'interrupted', unread: true }, 0));
    return { text: '', stop: 'interrupted', toolCalls: 0 };
  }
  const request = { ...session.request, ...withTrace(services, turn, engine, session.request.input) };
  turn.sent = { system: request.system, input: request.input, news: input };

  const brakes = new Brakes(services, turn);
  const { signal } = brakes;
  const events = new EngineEvents(services, turn);
  const reviews = new OwnCallReviews(services, turn, engine, signal);
  const texts = new StepTexts(services.tools);
  const booking = new AttemptBooking(services, turn);
  const caller = toolCallerOf(services, turn, signal);
  const lease = engine.caps.mcp ? services.mcp.lease(caller, session.hub) : undefined;
  let over = false;
  let forgetCalls = () => {};
  let requests = 0;
  let spent: TokenUsage | undefined;
  const hear = (event: EngineEvent) => {
    for (const listener of [events, reviews, session])
      guarded(log, 'engine event handling failed', () => listener.onEvent(event), { runId });
    let cost: number | undefined;
    if (event.type === 'spent') {
      spent = event.usage;
      cost = guarded(log, 'turn not priced', () => booking.note(event.usage, requests), { runId });
    }
    guarded(log, 'brake failed', () => brakes.onEvent(event, cost), { runId });
  };
  const onEvent = (event: EngineEvent) => {
    if (over) return;
    const commentary = texts.see(event);
    if (commentary) hear(commentary);
    hear(event);
  };
  const run = async () => {
    await services.sync.renewals.ahead(route.account);
    return engine.run({
      ...request,
      runId,
      agentId: work.agent.id,
      account: route.account,
      model: route.model,
      effort: route.effort,
      temperature: turn.plan.choice?.temperature,
      mcp: lease && { url: lease.url, token: lease.token },
      cwd,
      closedFolder,
      callTool: (name, args, id) =>
        callTool(services, caller, {
          name,
          args,
          callId: engine.caps.sessions ? id : unusedCallId(services, runId, id),
          isOffered: request.tools.some((tool) => tool.name === name),
        }),
      onStep(text, kept, calls = []) {
        request.onStep?.(text, kept);
        forgetCalls();
        if (!over) forgetCalls = services.tools.atHand.note(runId, calls);
      },
      beforeDispatch: () => {
        brakes.beforeRequest();
        requests++;
      },
      onEvent,
      // A part has one turn, and could not be told of their end.
      mayLeaveCommands: !work.split,
      signal,
    });
  };

  turn.steering.attach(engine);
  turn.blocks.attach((text, quotes) => turn.steering.quote(text, quotes));
  const endWatch = sleep.begin();
  const running = run().catch((error) => attemptFailure(services, turn, error));
  void turn.steering.takeMissedLines();
  let result = await Promise.race([running, brakes.released]);
  const mayHaveSlept = endWatch();
  over = true;
  forgetCalls();
  const cut = signal.aborted && result?.stop !== 'done' ? errorData(signal.reason) : undefined;
  brakes.end();
  lease?.release();
  turn.steering.attach(undefined);
  turn.calls.closeAll();
  if (mayHaveSlept && result?.stop === 'done') {
    const isHere = await services.turns.goesOnHere(runId);
    if (!isHere || turn.signal.aborted) result = { ...result, text: '', stop: 'interrupted' };
  }

  const left = result?.left;
  if (left) guarded(log, 'background commands not kept', () => services.turns.left.keep(runId, left), { runId });
  guarded(log, 'engine event handling failed', () => events.end(), { runId });
  if (!result) turn.note({ released: true });
  if (result?.traceAsText) turn.note({ traceAsText: result.traceAsText });
  if (cut && brakes.quietMs) turn.note({ stalled: brakes.quietMs / secondMs });
  const ended: EngineResult = {
    stop: 'error',
    ...result,
    text: texts.closing(result?.text ?? ''),
    usage: result?.usage ?? events.usage ?? spent,
    ...(cut && { stop: turn.signal.aborted ? 'interrupted' : 'error', error: cut }),
    unread: (turn.signal.aborted && result?.unread) || (requests === 0 && result?.stop !== 'done'),
  };
  const { toolCalls } = events;
  const closed = guarded(log, 'saving the session failed', () => session.close(ended, toolCalls), { runId });
  const { usage } = closed?.result ?? ended;
  const modelCalls = events.usage?.modelCalls ?? (requests || undefined);
  if (usage) guarded(log, 'turn not priced', () => booking.end(usage, modelCalls), { runId });
  return { ...(closed?.result ?? ended), again: closed?.again, toolCalls, mayHaveSlept };
}

/**
 * Has the long calls of an engine's own tools looked at when their time passes. The runtime cannot end such a call,
 * so the decision goes to the agent: into the running turn, or else into its next.
 */
class OwnCallReviews {
  readonly #timers = new Map<string, unknown>();

  constructor(
    private readonly services: Services,
    private readonly turn: Turn,
    private readonly engine: Engine,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener('abort', () => {
      for (const callId of this.#timers.keys()) this.#forget(callId);
    });
  }

  onEvent(event: EngineEvent): void {
    if (event.type === 'tool_end') this.#forget(event.callId);
    if (event.type !== 'tool_start' || !event.own || event.nested || this.signal.aborted) return;
    const seconds = timeoutSecondsOf(event.args);
    this.#lookAfter(seconds, event, seconds);
  }

  #lookAfter(seconds: number, call: ToolStart, elapsedSeconds: number): void {
    const review = () => this.#review(call, elapsedSeconds, seconds);
    const look = () => void guardedAsync(this.services.log, 'tool timeout review failed', review);
    this.#timers.set(call.callId, unrefTimers.set(look, seconds * secondMs));
  }

  async #review(call: ToolStart, elapsedSeconds: number, secondsSinceLastLook: number): Promise<void> {
    const { services, turn, signal } = this;
    const { name: tool, args, callId } = call;
    const { agent } = turn.work;
    const timeoutSeconds = timeoutSecondsOf(args);
    const overdue = { agent, tool, args, output: '', elapsedSeconds, timeoutSeconds, secondsSinceLastLook, signal };
    const decision = await reviewTimeout(services, turn.runId, overdue);
    if (!this.#timers.has(callId)) return;
    if (decision.action === 'wait') return this.#lookAfter(decision.seconds, call, elapsedSeconds + decision.seconds);

    const output = `My ${tool} call has run for ${elapsedSeconds} s and should be ended: ${decision.reason}`;
    const note = { tool: 'subconscious', args: {}, output };
    let arrived = false;
    const tell = async () => {
      arrived = (await this.engine.tell?.(turn.runId, note)) ?? false;
    };
    await waitAtMost(
      tellWaitMs,
      tell().catch(() => {}),
    );
    if (!arrived) services.subconscious.putBack(agent.id, turn.thread, { calls: [note] });
  }

  #forget(callId: string): void {
    unrefTimers.clear(this.#timers.get(callId));
    this.#timers.delete(callId);
  }
}

/** Coding agents name a call's time in milliseconds. */
function timeoutSecondsOf(args: JsonObject): number {
  const ms = asNumber(args.timeout) ?? asNumber(args.timeout_ms);
  return ms && ms > 0 ? Math.min(maxWaitSeconds, Math.ceil(ms / secondMs)) : defaultTimeoutSeconds;
}

/** Cuts what a turn writes into the texts beside its tool calls and the closing one. */
class StepTexts {
  readonly #before: string[] = [];
  #latest = '';
  #answered = false;

  constructor(private readonly tools: Pick<ToolRegistry, 'get'>) {}

  /** The text that ends with this event, when more is to come. */
  see(event: EngineEvent): EngineEvent | undefined {
    if (event.type === 'text') {
      const whole = this.#answered ? this.#cut('always') : undefined;
      this.#latest += event.delta;
      return whole;
    }
    if (event.type === 'answered') this.#answered = true;
    else if (event.type === 'commentary') this.#latest = '';
    // The calls of a sub-agent come in between; those of a script are the agent's own.
    if (event.type !== 'tool_start' || (event.parent && !event.nested)) return undefined;
    return this.#cut(this.#answered ? 'always' : staysBeside(this.tools, event));
  }

  /** Some engines give all that a turn wrote as its result, others only what came after the last call. */
  closing(text: string): string {
    let rest = text.trim();
    if (rest === this.#latest.trim()) return rest;
    for (const before of this.#before) {
      if (!rest.startsWith(before)) return text;
      rest = rest.slice(before.length).trimStart();
    }
    return rest;
  }

  #cut(stays: Stays): EngineEvent | undefined {
    const text = this.#latest.trim();
    const answered = this.#answered || undefined;
    this.#latest = '';
    this.#answered = false;
    if (!text) return undefined;
    this.#before.push(text);
    return { type: 'commentary', text, stays, answered };
  }
}

/** One attempt of a turn as its tools see it, whether the engine calls them itself or over MCP. */
function toolCallerOf(services: Services, turn: Turn, signal: AbortSignal): ToolCaller {
  const { runId, route, work } = turn;
  const { agent, conversationId, taskId, origin, split } = work;
  const status = (note: string) => !signal.aborted && turn.show({ note });
  return {
    agent,
    runId,
    conversationId,
    taskId,
    origin,
    split,
    mode: agent.mode,
    modelId: route.modelId,
    longestCallMs: services.engines.get(route.engine).longestCallMs?.(route.account),
    signal,
    status,
  };
}

interface EngineCall {
  name: string;
  args: JsonObject;
  callId: string;
  /** The model was shown the tool whole. One that was only named to it is learned by its use. */
  isOffered: boolean;
}

/** It never throws: the model reads every failure as the call's result. */
async function callTool(
  services: Services,
  caller: ToolCaller,
  { name: spelled, args, callId, isOffered }: EngineCall,
): Promise<ToolCallResult> {
  if (caller.signal.aborted) return errorResult(stoppedBeforeCall);
  const name = toolNameOf(services.tools, spelled);
  const result = await services.tools.call(name, args, caller, callId);
  if (!isOffered && !result.isError)
    guarded(services.log, 'tool not learned', () => learnTool(services, caller.agent.id, name));
  return result;
}

/**
 * The pipeline answers an id that the run has used with the earlier result. Only an engine with sessions ever hands
 * a call in twice; from the others a known id is a new call, of a server or an attempt that counts from 0 again.
 */
function unusedCallId({ runs }: Services, runId: string, given: string): string {
  const isUsed = (callId: string) => runs.itemByKey(callKey({ runId, callId })) !== undefined;
  return freeName(given, isUsed, { mark: '_' });
}

export function attemptFailure(services: Services, { runId }: Turn, thrown: unknown): EngineResult {
  if (!(thrown instanceof OstrelError)) services.log.error('turn failed', { runId, error: errorText(thrown) });
  const error = errorData(thrown);
  return { text: '', stop: error.code === 'rate_limited' ? 'limit' : 'error', error };
}
