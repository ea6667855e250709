import { errorData, errorText, OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';
import { turnInput } from '../input/turn-input.ts';
import { openSession } from '../sessions/open-session.ts';
import { AttemptWatchdog } from './attempt-watchdog.ts';
import { callTool, toolCallerOf } from './call-tool.ts';
import { EngineEvents } from './engine-events.ts';
import type { Turn } from './turn.ts';

export interface Attempt extends EngineResult {
  toolCalls: number;
  modelCalls?: number;
  /** Its session could not go on; a fresh one may. */
  again?: boolean;
}

/** Runs the engine once on the turn's route. Whatever the engine does, this gives a result, and hears no more of it after. */
export async function runAttempt(services: Services, turn: Turn): Promise<Attempt> {
  const { runId, route, work } = turn;
  const engine = services.engines.get(route.engine);
  const session = await openSession(services, turn, engine, turnInput(services, turn));
  const events = new EngineEvents(services, turn);
  const watchdog = new AttemptWatchdog(turn);
  const { signal } = watchdog;
  const caller = toolCallerOf(turn, signal);
  const lease = engine.caps.mcp ? services.mcp.lease(caller, session.hub) : undefined;
  let over = false;
  const onEvent = (event: EngineEvent) => {
    if (over) return;
    guarded(services.log, 'engine event handling failed', () => events.handle(event), { runId });
    guarded(services.log, 'engine event not kept', () => session.onEvent(event), { runId });
    watchdog.touch();
  };
  const run = async () =>
    engine.run({
      ...session.request,
      runId,
      agentId: work.agent.id,
      account: route.account,
      model: route.model,
      effort: route.effort,
      mcp: lease && { url: lease.url, token: lease.token },
      cwd: services.paths.workspace,
      callTool: (name, args, callId) => callTool(services, caller, { name, args, callId }),
      onEvent,
      signal,
    });

  turn.steering.attach(engine);
  turn.blocks.attach((text) => turn.steering.send(text));
  const result = await Promise.race([run().catch((error) => failureOf(services, turn, error)), watchdog.released]);
  over = true;
  const cut = signal.aborted && result?.stop !== 'done' ? errorData(signal.reason) : undefined;
  watchdog.end();
  lease?.release();
  turn.steering.attach(undefined);
  turn.calls.closeAll();

  events.end();
  if (!result) turn.note({ released: true });
  if (cut && watchdog.quietMs) turn.note({ stalled: watchdog.quietMs / secondMs });
  const ended: EngineResult = {
    text: '',
    stop: 'error',
    usage: events.usage,
    ...result,
    ...(cut && { stop: turn.signal.aborted ? 'interrupted' : 'error', error: cut }),
  };
  const { toolCalls } = events;
  const closed = guarded(services.log, 'saving the session failed', () => session.close(ended, toolCalls), { runId });
  return { ...(closed?.result ?? ended), again: closed?.again, toolCalls, modelCalls: events.usage?.modelCalls };
}

export function failureOf(services: Services, { runId }: Turn, thrown: unknown): EngineResult {
  if (!(thrown instanceof OstrelError)) services.log.error('turn failed', { runId, error: errorText(thrown) });
  const error = errorData(thrown);
  return { text: '', stop: error.code === 'rate_limited' ? 'limit' : 'error', error };
}
