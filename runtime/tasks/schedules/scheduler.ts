import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { isHumanId, systemId } from '../../../common/ids.ts';
import type { StatusLine } from '../../../common/records/message.ts';
import type { Schedule, SchedulePayload, ShownSchedule } from '../../../common/records/schedule.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { newRecordId } from '../../numbers/new-record-id.ts';
import type { Services } from '../../services.ts';
import { answersNow, colleaguesNow, homeNow } from '../../visibility/turn-now.ts';
import { draftSchedule, type NewSchedule, patchedSchedule, type SchedulePatch } from './schedule-edits.ts';
import type { ScheduleFilter } from './schedule-store.ts';
import { type LoopOptions, SchedulerLoop } from './scheduler-loop.ts';
import { publishSchedule, shownSchedule } from './shown-schedule.ts';

export interface SchedulerOptions extends LoopOptions {
  /** Active schedules of one agent. */
  maxAgentSchedules: number;
}

const heldOpenMs = 5 * minuteMs;

const defaults: SchedulerOptions = {
  graceMs: 2 * minuteMs,
  maxCatchUp: 50,
  maxAgentSchedules: 200,
  settleMs: minuteMs,
  timers: unrefTimers,
};

/** Whoever words it anew speaks for themselves, beside those whose words it was. */
function withWhoseWords(payload: SchedulePayload = {}, old: SchedulePayload = {}): SchedulePayload {
  const behind = [...new Set([...(old.behind ?? []), ...colleaguesNow()])];
  const answers = [...new Set([...(old.answers ?? []), ...answersNow()])];
  const toldAtHome = homeNow() ?? ('toldAtHome' in payload ? payload.toldAtHome : old.toldAtHome);
  return {
    ...payload,
    ...(behind.length > 0 && { behind }),
    ...(answers.length > 0 && { answers }),
    ...(toldAtHome && { toldAtHome }),
  };
}

/** The life of reminders and scheduled messages, on top of the loop that fires them. */
export class Scheduler extends SchedulerLoop {
  readonly #maxAgentSchedules: number;

  constructor(services: Services, given: Partial<SchedulerOptions> = {}) {
    const options = { ...defaults, ...given };
    super(services, options);
    this.#maxAgentSchedules = options.maxAgentSchedules;
  }

  create(input: NewSchedule): ShownSchedule {
    const { db, clock } = this.services;
    const draft = draftSchedule({ ...input, payload: withWhoseWords(input.payload) }, clock.now());
    if (!isHumanId(draft.ownerId) && this.store.activeCount(draft.ownerId) >= this.#maxAgentSchedules) {
      throw new OstrelError('conflict', 'Too many active schedules for this agent.');
    }
    const schedule = { id: newRecordId(db, 'sch', draft.createdAt, draft.ownerId), ...draft };
    const shown = db.tx(() => {
      this.store.insert(schedule);
      this.#postCreatedLine(schedule);
      return publishSchedule(this.services, this.store, schedule);
    });
    this.arm();
    return shown;
  }

  /** `by` is who acts; the runtime itself gives none. */
  update(id: string, patch: SchedulePatch, by?: string): ShownSchedule {
    const old = this.require(id);
    const payload = patch.payload && withWhoseWords(patch.payload, old.payload);
    const schedule = patchedSchedule(old, { ...patch, payload }, by, this.services.clock.now());
    this.store.save(schedule);
    const shown = publishSchedule(this.services, this.store, schedule);
    this.arm();
    return shown;
  }

  /** While somebody changes it, it waits: for as long as their page says so now and then. */
  holdOpen(id: string, isOpen: boolean): ShownSchedule {
    return this.update(id, { payload: { openUntil: this.services.clock.now() + (isOpen ? heldOpenMs : 0) } });
  }

  /** To another agent. `left`: the archived ones that had it. */
  handOn(id: string, ownerId: string, left: string[] = []): void {
    const { payload, ...schedule } = this.require(id);
    const { left: _, ...kept } = payload;
    const handedOn = { ...schedule, ownerId, payload: left.length > 0 ? { ...kept, left } : kept };
    this.store.save(handedOn);
    publishSchedule(this.services, this.store, handedOn);
  }

  remove(id: string): void {
    const { db, bus } = this.services;
    const schedule = this.store.get(id);
    if (!schedule) return;
    db.tx(() => {
      this.store.delete(id);
      this.#takeBackCreatedLine(schedule);
      db.afterCommit(() => bus.emit('schedule.removed', { id }));
    });
    this.arm();
  }

  /** Tells of a schedule that was changed past this service. */
  emit(id: string): void {
    const schedule = this.store.get(id);
    if (schedule) publishSchedule(this.services, this.store, schedule);
  }

  get(id: string): ShownSchedule | undefined {
    const schedule = this.store.get(id);
    return schedule && shownSchedule(this.store, schedule, this.services.clock.now());
  }

  require(id: string): Schedule {
    return this.store.get(id) ?? throwNotFound('Schedule', { scheduleId: id });
  }

  list(filter?: ScheduleFilter): ShownSchedule[] {
    const now = this.services.clock.now();
    return this.store.list(filter).map((schedule) => shownSchedule(this.store, schedule, now));
  }

  /** Until it is sent, only its writer reads the words. */
  #postCreatedLine({ id, kind, spec, ownerId, conversationId, taskId, nextAt }: Schedule): void {
    if (kind === 'reminder' || !conversationId) return;
    const { chats, log } = this.services;
    const details = { scheduleId: id, nextAt };
    const text = `Scheduled · ${isOnceSpec(spec) ? 'a message' : 'a message that comes again'}`;
    const line: StatusLine = { type: 'schedule_created', text, details };
    const post = () => chats.status(conversationId, line, { authorId: ownerId, taskId });
    guarded(log, 'schedule status line failed', post, { scheduleId: id });
  }

  #takeBackCreatedLine({ id, kind, conversationId }: Schedule): void {
    const { chats } = this.services;
    const line = kind === 'message' && conversationId ? chats.messageStore.planRow(conversationId, id) : undefined;
    if (line) chats.removeMessage(line.id, systemId);
  }
}
