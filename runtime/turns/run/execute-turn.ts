import { OstrelError } from '../../../common/errors.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { ifBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import type { ChooseRoute } from '../choose-route.ts';
import { finishTurn } from '../end/finish-turn.ts';
import type { MemoryGate } from '../memory-gate/memory-gate.ts';
import { longWaitText, type MemoryWaitReport } from '../memory-gate/memory-report.ts';
import { type Attempt, failureOf, runAttempt } from './run-attempt.ts';
import type { Turn } from './turn.ts';

export interface ExecutorOptions {
  memoryGate: Pick<MemoryGate, 'acquire'>;
  chooseRoute: ChooseRoute;
}

/** Failures give up long before this. A wake claimed so often was open at crash after crash, and may be their cause. */
const maxClaims = 8;

const notStarted: Attempt = { text: '', stop: 'interrupted', toolCalls: 0 };
const serverError = /^The model request failed \(HTTP 50[024]\)\.$/;

/** One turn from its start to its end, which it reaches whatever happens on the way. */
export async function executeTurn(
  services: Services,
  turn: Turn,
  { memoryGate, chooseRoute }: ExecutorOptions,
): Promise<void> {
  let releaseMemory: (() => void) | undefined;
  let result = notStarted;
  try {
    turn.show();
    ifBuilt(services.usage)?.touch();
    if (turn.work.wakes.some(({ attempts }) => attempts > maxClaims)) {
      throw new OstrelError('internal', 'The app stopped again and again during this work.');
    }
    releaseMemory = await waitForMemory(services, turn, memoryGate);
    if (!turn.signal.aborted) result = await runWithFailover(services, turn, chooseRoute);
  } catch (error) {
    result = { ...failureOf(services, turn, error), toolCalls: 0 };
  }
  try {
    await finishTurn(services, turn, result);
  } finally {
    releaseMemory?.();
  }
}

async function waitForMemory(services: Services, turn: Turn, gate: ExecutorOptions['memoryGate']) {
  const { runId, signal, work } = turn;
  const onWait = (report: MemoryWaitReport) => {
    if (report.waitedMs !== undefined) return turn.show({ note: longWaitText(report) });
    services.log.info('turn waiting for memory headroom', {
      agentId: work.agent.id,
      runId,
      splitId: work.split?.splitId,
      ...report,
    });
    turn.show({ note: 'Waiting for available memory' });
  };
  const release = await gate.acquire({ runId, signal, split: work.split }, onWait);
  if (release && turn.activity.note) turn.show({ note: 'Starting turn' });
  return release;
}

/** An account that cannot serve is left out and the turn routed again, until no other is left. */
async function runWithFailover(services: Services, turn: Turn, chooseRoute: ChooseRoute): Promise<Attempt> {
  const exclude: string[] = [];
  for (;;) {
    const result = await runAttempt(services, turn);
    const reason = turn.signal.aborted ? undefined : failoverReason(result);
    const { account, modelId, modelName } = turn.route;
    const failed = result.error?.details?.declined ? modelId : account.id;
    if (!reason || exclude.includes(failed)) return result;
    exclude.push(failed);
    const next = chooseRoute(services, { agent: turn.work.agent, exclude });
    if ('why' in next) return result;
    turn.draft.withdraw();
    turn.note({ failover: { from: modelName, to: next.modelName, reason, afterTools: result.toolCalls > 0 } });
    turn.switchTo(next);
  }
}

function failoverReason({ stop, error }: EngineResult): 'limit' | 'unavailable' | undefined {
  if (stop === 'done' || error?.details?.setup) return undefined;
  if (stop === 'limit' || error?.code === 'rate_limited') return 'limit';
  if (!error) return undefined;
  const cannotServe = error.code === 'unavailable' || error.code === 'timeout' || serverError.test(error.message);
  return cannotServe || error.details?.declined ? 'unavailable' : undefined;
}
