import { errorText, OstrelError } from '../../../common/errors.ts';
import { randomSymbols } from '../../../common/ids.ts';
import { pauseOf } from '../../../common/org/agent-pause.ts';
import type { Schedule, ScheduleRun } from '../../../common/records/schedule.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { isInGap } from '../../storage/gap-in-records.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';
import { agentsClosedTo } from '../../visibility/works-with-agent.ts';
import { fireSchedule, ScheduleGone, tellUnsaid } from './fire-schedule.ts';
import { type CatchUpLimits, type PassPlan, planPass } from './plan-pass.ts';
import type { ScheduleGroup, ScheduleStore } from './schedule-store.ts';
import { publishSchedule } from './shown-schedule.ts';

const batchSize = 100;
const maxBatches = 20;
const processLease = randomSymbols();

type Outcome = Pick<ScheduleRun, 'status' | 'reason'> & { stop?: true };

/** Takes the planned times that are due, carries them out and writes their history. */
export class DueSchedules {
  constructor(
    private readonly services: Services,
    private readonly store: ScheduleStore,
    private readonly limits: CatchUpLimits,
  ) {}

  /** False when a planned time could not be taken (a full disk, say) and so is still due. */
  fireDue(now: number, group: ScheduleGroup): boolean {
    for (let batch = 0; batch < maxBatches; batch++) {
      const due = this.store.due(now, batchSize, group);
      const stuck = due.filter((schedule) => !this.#tryFire(schedule, now));
      if (stuck.length > 0) return false;
      if (due.length < batchSize) break;
    }
    return true;
  }

  #tryFire(schedule: Schedule, now: number): boolean {
    try {
      // Taken and carried out in one step, so that no crash loses or doubles it. A line is delivered after the commit.
      this.services.db.tx(() => this.#fire(schedule, now));
      return true;
    } catch (error) {
      this.#logFailure(schedule, error);
      return false;
    }
  }

  #fire(stored: Schedule, now: number): void {
    const planned = stored.nextAt ?? now;
    const schedule = { ...stored, runs: this.#runsMade(stored, planned) };
    const plan = this.#plan(schedule, planned, now);
    const madeHere = plan?.times.length ?? 0;
    const taken = this.store.take(schedule.id, planned, {
      nextAt: plan?.nextAt,
      active: plan?.nextAt !== undefined,
      lastAt: madeHere > 0 ? now : (schedule.lastAt ?? now),
      addRuns: madeHere + schedule.runs - stored.runs,
      lease: `${processLease}:${now}`,
    });
    if (!taken) return;

    const runs: ScheduleRun[] = plan
      ? this.#executePlan(schedule, plan, now)
      : [{ plannedAt: planned, handledAt: now, status: 'failed', reason: 'Invalid schedule rule' }];
    const fields = { scheduleId: schedule.id };
    guarded(this.services.log, 'schedule history write failed', () => this.store.recordRuns(schedule.id, runs), fields);
    const fired = this.store.get(schedule.id);
    if (fired) publishSchedule(this.services, this.store, fired);
  }

  /** The person's PCs take turns, and each counts its own runs only. */
  #runsMade({ id, kind, runs, spec, conversationId }: Schedule, planned: number): number {
    const isCounted = kind === 'message' && spec.maxRuns !== undefined && conversationId !== undefined;
    return isCounted ? Math.max(runs, this.store.countPosted(id, conversationId, planned)) : runs;
  }

  /** Nothing for a rule that cannot be evaluated. */
  #plan(schedule: Schedule, planned: number, now: number): PassPlan | undefined {
    try {
      return planPass(schedule, planned, now, this.limits, this.store.hasRun(schedule.id));
    } catch (error) {
      this.#logFailure(schedule, error);
      return undefined;
    }
  }

  #executePlan(schedule: Schedule, { times, missed }: PassPlan, handledAt: number): ScheduleRun[] {
    const runs: ScheduleRun[] = [];
    for (const plannedAt of times) {
      const { stop, ...outcome } = this.#execute(schedule, plannedAt, handledAt);
      runs.push({ plannedAt, handledAt, ...outcome });
      if (stop) return runs;
    }
    return missed ? [...runs, { ...missed, handledAt, status: 'missed' }] : runs;
  }

  #execute(schedule: Schedule, plannedAt: number, now: number): Outcome {
    if (this.#posted(schedule, plannedAt, now)) return { status: 'skipped', reason: 'Already sent on another PC' };
    if (this.#isClosed(schedule)) return { status: 'skipped', reason: 'Whom it was for may not work with its agent' };
    const isReminder = schedule.kind === 'reminder';
    const reason = this.#whySilent(schedule, isReminder, plannedAt);
    if (reason) {
      if (!isReminder && isOnceSpec(schedule.spec)) tellUnsaid(this.services, schedule, plannedAt, reason);
      return { status: 'skipped', reason };
    }
    try {
      fireSchedule(this.services, schedule, plannedAt);
      return { status: isReminder ? 'wake-queued' : 'sent' };
    } catch (error) {
      if (error instanceof ScheduleGone) return this.#deactivate(schedule, error.message);
      this.#logFailure(schedule, error);
      if (isReminder) return { status: 'failed', reason: 'Could not queue the wake' };
      const failed = 'Could not send the message';
      const why = error instanceof OstrelError ? error.message.replace(/\.$/, '') : failed;
      if (isOnceSpec(schedule.spec)) tellUnsaid(this.services, schedule, plannedAt, why);
      return { status: 'failed', reason: failed };
    }
  }

  /** In their own chat with the agent. Should they work with it again, it comes again. */
  #isClosed({ ownerId, conversationId, taskId, payload: { behind = [] } }: Schedule): boolean {
    if (!conversationId || taskId || behind.length === 0) return false;
    const members = this.services.chats.members(conversationId);
    return behind.every((id) => agentsClosedTo(this.services, id, conversationId, members).includes(ownerId));
  }

  /**
   * The agent may work again later, and then its schedules go on. A reminder waits for that, but a line would be said. Of an
   * archived agent only a single one waits: the others come again.
   */
  #whySilent({ ownerId, conversationId, spec }: Schedule, isReminder: boolean, plannedAt: number): string | undefined {
    const owner = this.services.agents.get(ownerId);
    if (conversationId && isClosedHere(this.services, conversationId)) return 'This PC was removed from the company';
    if (owner?.archivedAt !== undefined && !(isReminder && isOnceSpec(spec))) return 'Its agent is archived';
    if (!isReminder && isInGap(this.services, plannedAt)) return 'It may have been sent before a backup was restored';
    if (!owner || isReminder) return undefined;
    if (this.services.workStop.holds('schedules')) return 'All agent work was stopped';
    return pauseOf(owner)?.schedule;
  }

  #posted({ id, kind, conversationId }: Schedule, plannedAt: number, now: number): boolean {
    try {
      return (
        kind === 'message' && conversationId !== undefined && this.store.posted(id, conversationId, plannedAt, now)
      );
    } catch {
      // The message's fixed client id still keeps it from standing twice.
      return false;
    }
  }

  #deactivate({ id }: Schedule, reason: string): Outcome {
    this.store.deactivate(id);
    this.services.log.info('schedule deactivated', { scheduleId: id, reason });
    return { status: 'skipped', reason, stop: true };
  }

  #logFailure({ id }: Schedule, error: unknown): void {
    this.services.log.error('schedule fire failed', { scheduleId: id, error: errorText(error) });
  }
}
