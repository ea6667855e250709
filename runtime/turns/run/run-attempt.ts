import { errorData } from '../../../common/error-data.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { turnInput } from '../input/turn-input.ts';
import { engineFolder } from '../presence/work-folder.ts';
import { AttemptBooking } from '../pricing/book-attempt.ts';
import { withCurrentPick } from '../route/route-plan.ts';
import { openSession } from '../sessions/open-session.ts';
import { assertMayDispatch, cutWithKey } from './account-guard.ts';
import { AttemptWatchdog, stallMsOf } from './attempt-watchdog.ts';
import { callTool, toolCallerOf, unusedCallId } from './call-tool.ts';
import { withTrace } from './companion-steps.ts';
import { EngineEvents } from './engine-events.ts';
import { OwnCallReviews } from './own-call-reviews.ts';
import type { SleepWatch } from './sleep-watch.ts';
import { StepTexts } from './step-texts.ts';
import type { Turn } from './turn.ts';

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

  const watchdog = new AttemptWatchdog(turn, stallMsOf(services));
  const { signal } = watchdog;
  const events = new EngineEvents(services, turn, (error) => watchdog.cut(error));
  const endKeyWatch = cutWithKey(services, route, (error) => watchdog.cut(error));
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
    if (event.type === 'spent') {
      spent = event.usage;
      guarded(log, 'turn not priced', () => booking.note(event.usage, requests), { runId });
    }
  };
  const onEvent = (event: EngineEvent) => {
    if (over) return;
    const commentary = texts.see(event);
    if (commentary) hear(commentary);
    hear(event);
    watchdog.touch();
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
        assertMayDispatch(services, turn.route);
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
  const running = run().catch((error) => failureOf(services, turn, error));
  // Lines may have come since the attempt read its chat.
  if (work.conversationId) void turn.steering.takeLines(work.conversationId);
  let result = await Promise.race([running, watchdog.released]);
  const mayHaveSlept = endWatch();
  over = true;
  forgetCalls();
  const cut = signal.aborted && result?.stop !== 'done' ? errorData(signal.reason) : undefined;
  watchdog.end();
  endKeyWatch();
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
  if (cut && watchdog.quietMs) turn.note({ stalled: watchdog.quietMs / secondMs });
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

export function failureOf(services: Services, { runId }: Turn, thrown: unknown): EngineResult {
  if (!(thrown instanceof OstrelError)) services.log.error('turn failed', { runId, error: errorText(thrown) });
  const error = errorData(thrown);
  return { text: '', stop: error.code === 'rate_limited' ? 'limit' : 'error', error };
}
