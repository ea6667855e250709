import { dropUndefined } from '../../../common/columns.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { scheduleSource } from '../../../common/origin.ts';
import { type MessagePayload, type Schedule, scheduleText } from '../../../common/records/schedule.ts';
import { describeSchedule } from '../../../common/schedules/schedule-for-agents.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import { resolveZone } from '../../../common/time/zone.ts';
import type { Services } from '../../services.ts';
import { wordsOfRecord } from '../../visibility/whose-words.ts';
import { TasksRepo } from '../store/tasks-repo.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';
import { plannedClientId } from './planned-line.ts';

/** The schedule can never fire again; the message is the reason in its history. */
export class ScheduleGone extends Error {}

/** An agent's waiting wakes for one reminder become one. */
export function reminderKey(scheduleId: string): string {
  return `sch:${scheduleId}`;
}

/** Carries out one planned time. */
export function fireSchedule(services: Services, schedule: Schedule, plannedAt: number): void {
  carryOut[schedule.kind](services, schedule, plannedAt);
}

const carryOut: Record<Schedule['kind'], typeof fireSchedule> = { message: postMessage, reminder: queueReminder };

function postMessage(services: Services, schedule: Schedule, plannedAt: number): void {
  const { chats } = services;
  const { id, ownerId, conversationId, payload } = schedule;
  if (!conversationId || !chats.get(conversationId)) throw new ScheduleGone('chat removed');
  const byPerson = isHumanId(ownerId);
  const said: MessagePayload = payload;
  const { body = schedule.title, mentions, pasted, priority, silent, ultra, byScript, ...whose } = said;
  const { pc, behind, toldAtHome, answers, ...others } = whose;
  others satisfies NothingElse;
  chats.send({
    conversationId,
    authorId: ownerId,
    authorKind: byPerson ? 'human' : 'agent',
    body,
    mentions,
    writtenEarlier: mentions !== undefined,
    marks: { pasted },
    priority,
    silent: silent === true || undefined,
    taskId: schedule.taskId,
    clientId: plannedClientId(services, conversationId, id, plannedAt),
    meta: dropUndefined({
      via: byScript ? 'script' : 'schedule',
      scheduleId: id,
      plannedAt,
      pc,
      behind,
      toldAtHome,
      answers,
      ultra: (byPerson && ultra === true) || undefined,
    }),
  });
  if (byPerson) tellUnanswered(services, schedule, plannedAt);
}

/** Its agents may have been archived since it was planned, and the person is not there to see that nobody answers. */
function tellUnanswered(services: Services, schedule: Schedule, plannedAt: number): void {
  const { ownerId, conversationId = '', payload, title, spec } = schedule;
  const others = services.chats.members(conversationId).filter(({ memberId }) => memberId !== ownerId);
  const archived = others.flatMap(({ memberId }) => {
    const agent = services.agents.get(memberId);
    return agent?.archivedAt === undefined ? [] : agent.name;
  });
  if (archived.length === 0 || archived.length < others.length) return;
  const when = dayAndTime(plannedAt, resolveZone(spec.tz), plannedAt);
  const why = `${listText(archived)} ${archived.length === 1 ? 'is' : 'are'} archived.`;
  const notice = { kind: 'todo', title: `Nobody answers your message for ${when}`, conversationId } as const;
  wakeOrNotify(services, ownerId, { ...notice, body: `${why} ${payload.body ?? title}` });
}

function queueReminder(services: Services, schedule: Schedule, plannedAt: number): void {
  if (schedule.ownerId === humanId) throw new ScheduleGone('reminders belong to agents');
  const repo = new TasksRepo(services.db);
  const task = repo.get(schedule.taskId ?? '');
  services.wakes.wake({
    agentId: schedule.ownerId,
    reason: 'schedule',
    coalesceKey: reminderKey(schedule.id),
    // Nobody looks into a closed to-do any more.
    taskId: task && !isOpenTask(task) ? (repo.openQuestOf(task) ?? task.id) : schedule.taskId,
    // A reminder on a task comes back on the task, not in the chat where it was set.
    conversationId: task ? undefined : schedule.conversationId,
    origin: { source: scheduleSource(schedule.id), label: 'Reminder' },
    note: reminderNote(services, schedule, plannedAt),
    wokenBy: wordsOfRecord(schedule.payload),
  });
}

function reminderNote({ agents }: Services, { payload, title, spec, createdAt }: Schedule, plannedAt: number): string {
  const { note = title, left = [] } = payload;
  const former = agents.get(left.at(-1) ?? '')?.name;
  const whose = former ? `the note that I took over from ${former} (archived)` : 'my note';
  // Bare, the agent would take its own words for somebody's order.
  if (!isOnceSpec(spec)) return `I am awake again for ${whose} (${describeSchedule(spec)}): ${note}`;
  const shown = (at: number) => dayAndTime(at, resolveZone(spec.tz), plannedAt);
  if (former) return `I am awake for ${whose}, set at ${shown(createdAt)} for ${shown(plannedAt)}: ${note}`;
  return `I am awake again – at ${shown(createdAt)} I set this note for ${shown(plannedAt)}: ${note}`;
}

/** For a line that was to be said once and was not. Its author decides whether it still is. */
export function tellUnsaid(services: Services, schedule: Schedule, plannedAt: number, reason: string): void {
  const { id, ownerId, conversationId, taskId, payload, spec } = schedule;
  const when = dayAndTime(plannedAt, resolveZone(spec.tz), plannedAt);
  const body = scheduleText(schedule);
  if (isHumanId(ownerId)) {
    const notice = { kind: 'todo', title: `Not sent: your message for ${when}`, conversationId } as const;
    wakeOrNotify(services, ownerId, { ...notice, body: `${reason}. ${body}` });
    return;
  }
  // For an archived one it waits.
  if (!services.agents.get(ownerId)) return;
  services.wakes.wake({
    agentId: ownerId,
    reason: 'schedule',
    conversationId,
    taskId,
    coalesceKey: reminderKey(id),
    note: `My message planned for ${when} was not sent (${reason}). If it still fits, I send it now: ${body}`,
    wokenBy: wordsOfRecord(payload),
  });
}
