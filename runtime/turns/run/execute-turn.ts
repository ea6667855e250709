import { basename } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { maxShown } from '../../security/gate/unseen-words.ts';
import type { Services } from '../../services.ts';
import { finishTurn } from '../end/finish-turn.ts';
import { whyEnded } from '../journal/why-ended.ts';
import type { RamGate } from '../ram-gate/ram-gate.ts';
import { longWaitText, type RamWaitReport } from '../ram-gate/ram-report.ts';
import type { RouteChooser } from '../route/route-chooser.ts';
import { goOnAfterSteps } from './brakes.ts';
import { lookBeforeTurn, putTraceBack } from './companion-steps.ts';
import { runWithFailover } from './failover.ts';
import { type Attempt, attemptFailure } from './run-attempt.ts';
import type { SleepWatch } from './sleep-watch.ts';
import type { Turn } from './turn.ts';

/** Once for each text. Whoever declines it can still open the file in the app. */
const asked = 'instructions-asked-about';

/** Work that was under way at so many crashes in a row may be their cause. */
const maxCrashes = 8;

const notStarted: Attempt = { text: '', stop: 'interrupted', toolCalls: 0 };

export interface ExecutorOptions {
  ramGate: Pick<RamGate, 'acquire'>;
  routes: RouteChooser;
  sleep: SleepWatch;
}

/** One turn from its start to its end, which it reaches whatever happens on the way. */
export async function executeTurn(
  services: Services,
  turn: Turn,
  { ramGate, ...options }: ExecutorOptions,
): Promise<Attempt> {
  let releaseRam: (() => void) | undefined;
  let result = notStarted;
  try {
    turn.show();
    services.usage.touch();
    if (isCutAgainAndAgain(turn)) {
      const details = { noUse: true };
      throw new OstrelError('internal', 'The app stopped again and again during this work.', { details });
    }
    // Another PC may have done it since.
    if (services.sync.moves.takesUpCutWork(turn)) await services.turns.mayStep(turn.runId);
    releaseRam = await waitForRam(services, turn, ramGate);
    await nextRound(turn.isAwaited);
    if (!turn.signal.aborted) await askAboutInstructions(services, turn);
    if (!turn.signal.aborted) await lookBeforeTurn(services, turn, options.routes);
    await nextRound(turn.isAwaited);
    if (!turn.signal.aborted) result = goOnAfterSteps(services, turn, await runWithFailover(services, turn, options));
  } catch (error) {
    result = { ...attemptFailure(services, turn, error), toolCalls: 0 };
  }
  await nextRound(turn.isAwaited || turn.signal.aborted);
  try {
    putTraceBack(services, turn);
    await finishTurn(services, turn, result);
  } finally {
    releaseRam?.();
  }
  return result;
}

/** The claims do not count what a shutdown in good order cut off, which the runs cannot tell from a crash. */
function isCutAgainAndAgain({ work, unfinishedBefore }: Turn): boolean {
  const latest = unfinishedBefore.slice(0, maxCrashes);
  return (
    work.wakes.some(({ attempts }) => attempts > maxCrashes) && latest.every((run) => whyEnded(run) === 'shutdown')
  );
}

async function waitForRam(services: Services, turn: Turn, gate: ExecutorOptions['ramGate']) {
  const { runId, signal, work } = turn;
  const onWait = (report: RamWaitReport) => {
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

/**
 * What others wrote into the instructions and skills that this agent is given waits for the owner's yes, who reads it in the
 * question. The turn goes on without it.
 */
async function askAboutInstructions(services: Services, { runId, work: { agent } }: Turn): Promise<void> {
  const { agentCore, skills, security, kv, clock } = services;
  const home = agentCore.homes.usable(agent.id);
  let room = maxShown;
  const follows = [...(home ? agentCore.homes.unseenIn(home) : []), ...skills.unseen()].filter(({ content, size }) => {
    if (size > room || !kv.insert(asked, content, true, clock.now())) return false;
    room -= size;
    return true;
  });
  if (follows.length === 0) return;
  const step = { agentId: agent.id, runId, capability: 'setup', signal: AbortSignal.abort() } as const;
  const names = follows.map(({ path }) => basename(path)).join(', ');
  const question = { summary: `Use ${names} as instructions`, wish: `use ${names} as instructions` };
  const ask = () =>
    security.gateAll(follows.map((one) => ({ ...step, ...question, follows: one, fingerprint: one.content })));
  await guardedAsync(services.log, 'instructions of others not asked about', ask, { runId });
}
