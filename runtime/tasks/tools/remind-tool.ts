import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { originScheduleId } from '../../../common/origin.ts';
import { type Schedule, type SchedulePayload, scheduleText } from '../../../common/records/schedule.ts';
import {
  describeSchedule,
  isoInZone,
  repeatField,
  scheduleFromInput,
} from '../../../common/schedules/schedule-for-agents.ts';
import { isOnceSpec, type ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { brief, cutText } from '../../../common/text/cut-text.ts';
import { asLines, dotted } from '../../../common/text/wording.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { personZone } from '../../storage/person-zone.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { filledText } from '../../tools/tool-fields.ts';
import type { Shown } from '../../turns/reader/turn-reader.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { memberDisplayName, personName } from '../../visibility/member-names.ts';
import { noteTarget } from './find-task.ts';
import { planLook, shortestGap, tooOftenToLook } from './looks-in-a-row.ts';
import { timeDescription } from './task-arguments.ts';

/** Or each turn of a routine might begin another one. */
const maxOwn = 5;
const tooManyText = `No note was set: I have ${maxOwn} repeating notes already that nobody asked me for. I end one with cancel first, or ask whether another one is wanted.`;
/** A day may have an hour less. */
const shortDayMs = dayMs - hourMs;

const fields = {
  text: filledText(4000).maybe().about('The note, in my words.'),
  at: is.text().maybe().about(`Once, at this time. ${timeDescription}`),
  repeat: repeatField.maybe(),
  about: is
    .text()
    .maybe()
    .about(
      'The quest or to-do it is about, or "none"; default the one this turn is about when it began in its thread or from a note or wake on it.',
    ),
  list: is.boolean.maybe().about('My notes and posts that still run, and those of agents I manage.'),
  all: is.boolean.maybe().about('With list: the paused and ended ones too.'),
  cancel: is.text().maybe().about('The id of a note or post that ends.'),
};

export const remindTool = defineTool({
  name: 'tasks.remind',
  description:
    'Sends me my own note at a time, once or repeating, in the words I want to read then. It arrives with the quest\'s open to-dos under it. To wait until a moment I set a note once and end my turn; the note wakes me. A to-do of the person rings them at its time without one. Every "later" I promise stands as a note before I end with <idle/>. A quest or standalone to-do left without a note is brought up the next morning, and again once something about it has changed (except standalone to-dos that are paused or waiting on another task).',
  direct: ['always'],
  fields,
  beside: {
    list: { only: ['all', 'about'], why: 'it sets nothing' },
    cancel: { only: ['about'], why: 'it sets nothing new' },
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedToGuests: 'My notes reach me only in my own company, on my own PC: I set them there.',
  reaches: 'nobody',
  describe: ({ list, cancel, text = '' }) =>
    reversibleEffect(list ? 'List my notes' : cancel ? `Cancel note ${cancel}` : `Note: ${brief(text, 60)}`, cancel),
  run({ list, all, cancel, ...note }, context) {
    if (list) return listReminders(context, all);
    return cancel?.trim() ? cancelReminder(context, cancel.trim()) : addReminder(context, note);
  },
});

function listReminders(context: ToolContext, all = false): string {
  const { services, reader } = context;
  const notes = reader.schedules(services.scheduler.list({ active: !all })).filter((note) => mayTouch(context, note));
  return (
    asLines(notes.map((note) => reminderLine(context, note))) || `No notes or posts${all ? '' : ' that still run'}.`
  );
}

function cancelReminder(context: ToolContext, id: string) {
  const { scheduler } = context.services;
  const note = scheduler.get(id) ?? throwBadRequest('No such note.');
  if (!mayTouch(context, note)) throwBadRequest('This one belongs to someone I do not manage; it stays.');
  scheduler.remove(id);
  return { ok: true, cancelled: id };
}

type NoteFields = Omit<ReadOf<typeof fields>, 'list' | 'all' | 'cancel'>;

function addReminder(context: ToolContext, { text = '', at, repeat, about, ...others }: NoteFields) {
  others satisfies NothingElse;
  const { services } = context;
  const note = text.trim() || throwBadRequest('A note says in text what I want to read then.');
  const once = at?.trim() || undefined;
  if (!once === !repeat) throwBadRequest('A note has one time: at, or repeat with every, times or cron.');
  const spec = scheduleFromInput({ at: once, repeat }, services.clock.now(), personZone(services));
  if (typeof spec === 'string') throwBadRequest(spec);
  const target = noteTarget(context, about);
  if (isOnceSpec(spec)) return addSingleReminder(context, note, spec, target);
  const tooOften = tooOftenToLook(context, spec);
  if (tooOften) throwBadRequest(tooOften);
  return createReminder(context, { note, spec, target, more: whoseRoutine(context, spec) });
}

function addSingleReminder(context: ToolContext, note: string, spec: ScheduleSpec & { at: number }, target: Target) {
  const look = planLook(context, note, spec.at);
  if (typeof look === 'string') throwBadRequest(look);
  const { at, looks, instead, later } = look;
  if (instead) context.services.scheduler.remove(instead);
  const more = { ...(looks && { looks }), ...whoseSingleReminder(context) };
  return { ...createReminder(context, { note, spec: { ...spec, at }, target, more }), ...(later && { later }) };
}

type Target = ReturnType<typeof noteTarget>;

interface NewReminder {
  note: string;
  spec: ScheduleSpec;
  target: Target;
  more: Partial<SchedulePayload>;
}

function createReminder(context: ToolContext, { note, spec, target, more }: NewReminder) {
  const { services, agent } = context;
  const {
    id,
    nextRuns = [],
    ...made
  } = services.scheduler.create({
    ownerId: agent.id,
    ...target,
    kind: 'reminder',
    title: cutText(note, 60),
    spec,
    payload: { note, ...more },
  });
  const next = nextRuns.map((time) => isoInZone(time, spec.tz));
  return dropUndefined({
    ok: true,
    noteId: id,
    rule: describeSchedule(made.spec),
    next,
    about: target.taskId,
    asks: isOnceSpec(spec) ? undefined : asksEachTime(services),
  });
}

/** So that the person learns it when they order the work, and not from a question that waits every morning. */
function asksEachTime(services: ToolContext['services']): string | undefined {
  if (services.security.current().mode !== 'secure') return undefined;
  const person = personName(services);
  return `This PC is in Secure mode: a step that asks ${person} will ask again each time this note comes, unless ${person} answers "Always" or opens it in Settings › Security. If the work needs such steps, I tell ${person} so now.`;
}

/** A turn for colleagues learns of no note that was not made for them, and ends none. */
function mayTouch({ services, agent, runId }: ToolContext, { ownerId, payload }: Schedule): boolean {
  const isTheirs = colleaguesBehind(services, runId).every((id) => payload.behind?.includes(id));
  return isTheirs && (ownerId === agent.id || services.agents.canManage(agent.id, ownerId));
}

function reminderLine({ services, agent }: ToolContext, note: Shown<Schedule>): string {
  const { id, kind, spec, active, nextAt, pausedBy, ownerId, taskId } = note;
  return `- ${dotted([
    id,
    kind === 'reminder' ? 'note' : 'post',
    describeSchedule(spec),
    active ? nextAt !== undefined && `next ${isoInZone(nextAt, spec.tz)}` : pausedBy ? 'paused' : 'ended',
    ownerId !== agent.id && `of ${memberDisplayName(services, ownerId)}`,
    taskId && `about ${taskId}`,
    brief(scheduleText(note), 120),
  ])}`;
}

type Whose = Pick<SchedulePayload, 'unasked' | 'inherits'>;

/**
 * Whether the agent thought of the routine by itself, which then rests like its other doings. One that it sets while it carries
 * out an order belongs to that: at the pace of the routine that was ordered, and else once a day.
 */
function whoseRoutine(context: ToolContext, spec: ScheduleSpec): Whose {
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
function whoseSingleReminder(context: ToolContext): Whose {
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
