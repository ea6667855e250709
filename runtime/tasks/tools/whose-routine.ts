import { throwBadRequest } from '../../../common/errors.ts';
import { originScheduleId } from '../../../common/origin.ts';
import type { Schedule, SchedulePayload } from '../../../common/records/schedule.ts';
import { isOnceSpec, type ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { shortestGap } from './shortest-gap.ts';

/** Or each turn of a routine might begin another one. */
const maxOwn = 5;
const tooManyText = `No note was set: I have ${maxOwn} repeating notes already that nobody asked me for. I end one with cancel first, or ask whether another one is wanted.`;
/** A day may have an hour less. */
const shortDayMs = dayMs - hourMs;

type Whose = Pick<SchedulePayload, 'unasked' | 'inherits'>;

/**
 * Whether the agent thought of the routine by itself, which then rests like its other doings. One that it sets while it carries
 * out an order belongs to that: at the pace of the routine that was ordered, and else once a day.
 */
export function whoseRoutine(context: ToolContext, spec: ScheduleSpec): Whose {
  if (!isOwnDoing(context)) return {};
  const { services, agent, reader } = context;
  const now = services.clock.now();
  const order = orderBehind(context);
  const paceMs = order && !isOnceSpec(order.spec) ? Math.min(shortestGap(order.spec, now), shortDayMs) : shortDayMs;
  const running = reader.schedules(services.scheduler.list({ ownerId: agent.id, active: true }));
  const own = running.filter(({ spec, payload }) => !isOnceSpec(spec) && (payload.inherits || payload.unasked));
  if (own.length >= maxOwn) throwBadRequest(tooManyText);
  return order && shortestGap(spec, now) >= paceMs ? { inherits: true } : { unasked: true };
}

/** The same for a note that comes once: whatever it leads to goes by it. */
export function whoseSingleNote(context: ToolContext): Whose {
  return isOwnDoing(context) && !orderBehind(context) ? { unasked: true } : {};
}

/** Only its own notes and check-ins have led the agent here. */
function isOwnDoing({ services, agent, runId }: ToolContext): boolean {
  const isOwn = ['schedule', 'retry', 'review'].includes(services.runs.get(runId)?.trigger ?? '');
  return isOwn && !services.turns.personSpoke(agent.id, runId);
}

/** The note that began this turn, if it was set for somebody. */
function orderBehind({ services, runId }: ToolContext): Schedule | undefined {
  const id = originScheduleId(services.runs.get(runId)?.origin);
  const note = id ? services.scheduler.get(id) : undefined;
  return note?.payload.unasked ? undefined : note;
}
