// The rules of making and changing a schedule; the scheduler stores what they give.
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Schedule, SchedulePayload } from '../../../common/records/schedule.ts';
import { firstFire } from '../../../common/schedules/next-fire.ts';
import { readScheduleSpec, specFields, type UncheckedSpec } from '../../../common/schedules/schedule-fields.ts';
import { pastText } from '../../../common/schedules/schedule-for-agents.ts';
import {
  anchorEvery,
  isInSeconds,
  isRepeatSpec,
  runsLeft,
  type ScheduleSpec,
} from '../../../common/schedules/schedule-spec.ts';
import { minuteMs } from '../../../common/time/durations.ts';

export interface NewSchedule extends Pick<Schedule, 'ownerId' | 'kind' | 'title' | 'conversationId' | 'taskId'> {
  spec: UncheckedSpec;
  payload?: SchedulePayload;
  active?: boolean;
}

export interface SchedulePatch {
  active?: boolean;
  spec?: UncheckedSpec;
  title?: string;
  conversationId?: string;
  /** Goes over the old payload key by key; a key set to undefined is removed. */
  payload?: SchedulePayload;
}

export function draftSchedule(input: NewSchedule, now: number): Omit<Schedule, 'id'> {
  const { ownerId, kind, conversationId, taskId, payload = {}, active = true } = input;
  const spec = checkedSpec(input.spec, now);
  if (kind === 'message' && !conversationId) {
    throw new OstrelError('bad_request', 'A scheduled message is posted in a chat: pass chatId.');
  }
  if (kind === 'reminder' && ownerId === humanId) {
    throw new OstrelError('bad_request', 'Reminders belong to agents; the person keeps a time as a to-do (its at).');
  }
  const nextAt = firstFire(spec, now);
  return dropUndefined({
    ownerId,
    kind,
    title: input.title.trim() || kind,
    spec,
    payload,
    conversationId,
    taskId,
    active: active && nextAt !== undefined,
    nextAt,
    runs: 0,
    createdAt: now,
  });
}

export function patchedSchedule(old: Schedule, patch: SchedulePatch, by: string | undefined, now: number): Schedule {
  if (patch.active && isHumanId(old.pausedBy) && by !== undefined && !isHumanId(by)) {
    throw new OstrelError('forbidden', 'The person paused this schedule; only they can resume it.');
  }
  const spec = patch.spec ? checkedSpec(patch.spec, now) : old.spec;
  const pausedBy = pauserAfter(old, patch.active, by);
  const revived = patch.spec !== undefined && !pausedBy;
  const schedule: Schedule = {
    ...old,
    spec,
    title: patch.title?.trim() || old.title,
    conversationId: patch.conversationId ?? old.conversationId,
    payload: dropUndefined({ ...old.payload, ...patch.payload }),
    active: patch.active ?? (old.active || revived),
    pausedBy,
  };
  if (patch.spec || patch.active) {
    schedule.nextAt = runsLeft(spec, old.runs) > 0 ? firstFire(spec, now) : undefined;
    schedule.active &&= schedule.nextAt !== undefined;
  }
  return dropUndefined(schedule);
}

/** Of agents and scripts: it would go out at once. A person may have pressed a moment too late. */
export function refusePast({ at, ...rules }: UncheckedSpec, now: number): void {
  if (typeof at === 'number' && at < now - minuteMs && !isInSeconds(at) && !isRepeatSpec(rules as ScheduleSpec))
    throw new OstrelError('bad_request', pastText);
}

/** The person can make any pause their own; an agent pauses only what runs. */
function pauserAfter(old: Schedule, active: boolean | undefined, by: string | undefined): string | undefined {
  if (active) return undefined;
  const pauses = active === false && by !== undefined && (old.active || isHumanId(by));
  return pauses ? by : old.pausedBy;
}

function checkedSpec(given: UncheckedSpec, now: number): ScheduleSpec {
  const spec = readScheduleSpec(given);
  if (typeof spec === 'string') throw new OstrelError('bad_request', spec);
  const inSeconds = (['at', 'until'] as const).find((name) => isInSeconds(spec[name] ?? 0));
  if (inSeconds) throw new OstrelError('bad_request', specFields[inSeconds].problem);
  return anchorEvery(spec, now);
}
