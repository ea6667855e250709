import { backoffTable } from '../../common/backoff.ts';
import { secondMs } from '../../common/time/durations.ts';
import { guarded } from '../../machine/log/log.ts';
import { finishForgettingNotes } from '../memory/knowledge/forget-everywhere.ts';
import { finishForgetting } from '../org/chats/forget-words.ts';
import { storeLastFiles } from '../org/chats/lines/publish-line.ts';
import { finishRemovals } from '../org/chats/remove-in-steps.ts';
import { takeOlderGrants } from '../security/lasting-grants/take-older-grants.ts';
import type { Services } from '../services.ts';
import { endTakenWork } from '../tasks/work/taken/stop-task-turns.ts';
import { armOpenWorkCheckIn } from '../turns/check-ins/check-ins.ts';
import { signedWake } from '../turns/input/words-of.ts';
import { bookCutRuns } from '../turns/pricing/book-attempt.ts';
import { endStoppedRuns } from '../work-stop/end-stopped-work.ts';

const checkInGapMs = 10 * secondMs;

export interface LeftOpen {
  /** The runs that the end of the earlier process cut off, and whose work goes on. */
  runIds: string[];
}

/** Closes what an earlier process left open, and queues again what it never answered. */
export function reconcile(services: Services): LeftOpen {
  const streaming = services.chats.reconcileStreaming();
  const { unknownEffects, runIds: cutRunIds, stoppedIds } = services.runs.reconcile();
  bookCutRuns(services, cutRunIds);
  guarded(services.log, 'old wakes not signed', () =>
    services.wakes.signOld((wake) => signedWake(services, wake).wokenBy),
  );
  guarded(services.log, 'closed pages not noted', () => services.devices.clients.begin());
  guarded(services.log, 'older grants not taken over', () => takeOlderGrants(services));
  const stopped = services.workStop.stopped ? cutRunIds : stoppedIds;
  guarded(services.log, 'stopped turns not ended', () => endStoppedRuns(services, stopped));
  const runIds = cutRunIds.filter((id) => !stopped.includes(id));
  guarded(services.log, 'work on taken tasks not ended', () => endTakenWork(services));
  const wakes = services.wakes.reconcile();
  const calls = guarded(services.log, 'calls not reconciled', () => services.calls.reconcile()) ?? 0;
  guarded(services.log, 'splits not reconciled', () => services.splits.reconcile(runIds, stopped));
  services.log.info('reconciled', { streaming, calls, interruptedRuns: cutRunIds.length, unknownEffects, wakes });

  guarded(services.log, 'deleted words not forgotten', () => finishForgetting(services));
  guarded(services.log, 'notes not forgotten', () => finishForgettingNotes(services));
  guarded(services.log, 'files of the last lines not stored', () => storeLastFiles(services));
  guarded(services.log, 'message redelivery failed', () => {
    services.log.info('redelivered unanswered messages', { messages: services.delivery.recover() });
  });
  void finishRemovals(services);
  guarded(services.log, 'removed people still have work', () => services.people.finishLeaving());
  armCheckIns(services);
  return { runIds };
}

/** One after another: all agents at once would use up every account's limit, and this PC. */
function armCheckIns(services: Services): void {
  let at = services.clock.now() + backoffTable.quiet.first;
  for (const { id } of services.agents.list()) {
    if (!services.pcs.agentElsewhere(id) && armOpenWorkCheckIn(services, id, at)) at += checkInGapMs;
  }
}
