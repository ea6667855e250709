import { humanId } from '../../../common/ids.ts';
import type { Wording } from '../../../common/methods/task-fields.ts';
import { type Schedule, scheduleText } from '../../../common/records/schedule.ts';
import type { Task, WaitingOn } from '../../../common/records/task.ts';
import { checklistOf } from '../../../common/tasks/steps.ts';
import { isOpenTask, isPaused, standsStillSince, stuckAfterMs, teamWord } from '../../../common/tasks/task-state.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import { firstListed } from '../../../common/text/first-listed.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { visibleText } from '../../../common/text/visible-text.ts';
import { isDayOnly } from '../../../common/time/day-start.ts';
import { dayMs, hourMs, minuteMs } from '../../../common/time/durations.ts';
import { clockTime, dayLabel, dayMonth } from '../../../common/time/format-time.ts';
import { localDate } from '../../../common/time/local-time.ts';
import { weekdayName } from '../../../common/time/week.ts';
import { elapsedLabel } from '../controls/time-texts.ts';
import { authorName } from '../data/organisation.ts';
import { recordsOf } from './board/task-parts.ts';

// Every phrase about a task's words, time, age and state.

export const needsYouText = 'Waits for your answer';
export const onlyMeTip = 'You do this one; the AI keeps it in view';

/** All that somebody reads before they give it on. */
export function wordsOfTask({ title, notes, doneWhen, ledger }: Task): string {
  const words: Record<Wording, string | undefined> = {
    title,
    notes,
    doneWhen: doneWhen && `Done when: ${doneWhen}`,
  };
  const steps = checklistOf(ledger).map(({ text }) => `– ${text}`);
  return visibleText(presentTexts([...Object.values(words), steps.join('\n')]).join('\n\n'));
}

export function taskWho(id: string): string {
  return id === humanId ? 'You' : id === teamWord ? 'Team' : authorName(id);
}

export function whoAsks(ids: readonly string[]): string {
  const [first, second, ...others] = ids.map(authorName);
  if (!second) return `${first ?? 'Someone'} asks`;
  return others.length > 0 ? `${first}, ${second} and ${others.length} more ask` : `${first} and ${second} ask`;
}

/** "today", "tomorrow", "yesterday", "Friday" within the coming week, else "Mon 3 Feb". */
export function relativeDay(at: number, now: number, zone: string): string {
  const days = daysAhead(at, now, zone);
  const near = ['yesterday', 'today', 'tomorrow'][days + 1];
  return near ?? (days > 0 && days < 7 ? weekdayName(at, zone) : dayLabel(at, zone, now));
}

/** The clock time alone when it is today. */
export function timePhrase(at: number, now: number, zone: string): string {
  return daysAhead(at, now, zone) === 0 ? clockTime(at, zone) : `${relativeDay(at, now, zone)} ${clockTime(at, zone)}`;
}

export function taskTimeText(task: Task, now: number, zone: string): { text: string; late: boolean } | undefined {
  const { at, minutes = 0 } = task;
  if (at === undefined || task.assigneeKind === 'agent') return undefined;
  const allDay = isDayOnly(task, zone);
  const daysAgo = -daysAhead(at, now, zone);
  if (isOpenTask(task) && (allDay ? daysAgo > 0 : at < now)) {
    const earlier = daysAgo < 7 ? weekdayName(at, zone) : dayMonth(at, zone, now);
    return { text: `since ${[clockTime(at, zone), 'yesterday'][daysAgo] ?? earlier}`, late: true };
  }
  const end = minutes >= 30 ? `–${clockTime(at + minutes * minuteMs, zone)}` : '';
  return { text: relativeDay(at, now, zone) + (allDay ? '' : ` ${clockTime(at, zone)}${end}`), late: false };
}

export function doneText({ completedAt }: Task, now: number, zone: string): string {
  return completedAt === undefined ? 'done' : `done ${timePhrase(completedAt, now, zone)}`;
}

/** "4 min", "2 h", "3 days" */
export function ageText(since: number, now: number): string {
  const age = now - since;
  if (age < hourMs) return elapsedLabel(since, now);
  return age < dayMs ? `${Math.floor(age / hourMs)} h` : countOf(Math.floor(age / dayMs), 'day');
}

export function stuckText(task: Task, now: number): string | undefined {
  const since = standsStillSince(task);
  return isOpenTask(task) && !isPaused(task) && now - since >= stuckAfterMs.shown
    ? `no move for ${ageText(since, now)}`
    : undefined;
}

export function waitingText({ status, waitingOn }: Task): string | undefined {
  // A PC of a later version may know other waits.
  return status === 'waiting' && waitingOn ? (waits[waitingOn.on] ?? waits.outside)(waitingOn) : undefined;
}

const waits: Record<WaitingOn['on'], (wait: WaitingOn) => string> = {
  paused: () => 'Paused',
  who: (wait) => (wait.who ? `Waiting on ${wait.who === humanId ? 'you' : authorName(wait.who)}` : waits.outside(wait)),
  task: ({ ids = [] }) => {
    const titles = recordsOf(ids).flatMap((task) => (isOpenTask(task) ? `“${cutText(task.title, 60)}”` : []));
    return `Waiting on ${firstListed(titles, 1) || 'another task'}`;
  },
  outside: ({ why }) => `Waiting: ${cutText(why, 80)}`,
};

export function reminderText(reminder: Schedule, now: number, zone: string): string {
  const { ownerId, nextAt } = reminder;
  const time = nextAt === undefined ? '' : ` ${timePhrase(nextAt, now, zone)}`;
  return `${authorName(ownerId)} · next note${time}: ${scheduleText(reminder)}`;
}

function daysAhead(at: number, now: number, zone: string): number {
  return (Date.parse(localDate(at, zone)) - Date.parse(localDate(now, zone))) / dayMs;
}
