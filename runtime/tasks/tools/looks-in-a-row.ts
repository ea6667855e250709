// "Tell me when the parcel has come": an agent looks, and sets itself the next note. As long as nothing comes of it, the looks
// come further and further apart, and after two weeks a person says whether they go on.

import { originScheduleId } from '../../../common/origin.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Looks, Schedule } from '../../../common/records/schedule.ts';
import { maxPreviewTimes, nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import { isOnceSpec, type ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { keywordsOf } from '../../../common/text/keywords.ts';
import { dayMs, hourMs, minuteMs, weekMs } from '../../../common/time/durations.ts';
import { dayAndTime } from '../../../common/time/format-time.ts';
import { broughtChange, broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import { personZone } from '../../storage/person-zone.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { scrubbedPreview } from '../../turns/journal/scrubbed-preview.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { whoHearsOfTrouble } from '../../visibility/who-hears-of-trouble.ts';

/** The next look is put off by this share of the time since the first. */
const share = 1 / 3;
/** Whoever looks no more often than this costs little. */
const seldomMs = 11 * hourMs;
const longestMs = 2 * weekMs;
const maxInsisted = 20;
/** So many words that no look before had said are something to tell. */
const fewestNewWords = 5;
const runsLookedAt = 100;
const asked = 'looks-asked';

interface PlannedLook {
  at: number;
  looks?: Looks;
  /** The note that was put off, and comes at its time after all. */
  instead?: string;
  /** For the agent: why it comes later than it wished. */
  later?: string;
}

/** When a single note may come that the agent sets in this turn. A text says why there is none. */
export function planLook(context: ToolContext, note: string, wished: number): PlannedLook | string {
  const { services, runId, agent } = context;
  const now = services.clock.now();
  const last = lookOf(context);
  if (!last) {
    const agreedMs = agreedPace(context);
    return { at: wished, ...(agreedMs && { looks: { since: now, agreedMs } }) };
  }
  const { since, agreedMs, insisted = 0 } = last.payload.looks ?? { since: last.createdAt };
  const gapMs = wished - now;
  // Who only ever comes once a day may remind somebody, in the same words each time.
  const isOften = last.payload.looks?.often === true || gapMs < seldomMs;
  const looks: Looks = {
    since,
    ...(isOften && { often: true }),
    ...(agreedMs && { agreedMs }),
    ...(insisted > 0 && { insisted }),
  };
  if (isOften && !agreedMs && now - since >= longestMs && !toldNews(context, since))
    return askToLookOn(context, note, since, dayMs);

  const leastMs = agreedMs ?? (gapMs < seldomMs ? Math.min(dayMs, (now - since) * share) : 0);
  if (gapMs >= leastMs - minuteMs) return { at: wished, looks };
  const startedAt = services.runs.get(runId)?.startedAt ?? now;
  const putOff = context.reader
    .schedules(services.scheduler.list({ ownerId: agent.id, active: true }))
    .find(
      ({ createdAt, payload }) =>
        createdAt >= startedAt && payload.note === note && isAbout(payload.looks?.wished, wished),
    );
  if (!putOff) {
    const later = `I have looked since ${shownTime(context, since)} and nothing came of it, so the next looks come further and further apart. Where this note cannot wait, I set it once more in the same words: then it comes at its time.`;
    return { at: now + leastMs, looks: { ...looks, wished }, later };
  }
  if (insisted >= maxInsisted) return askToLookOn(context, note, since, gapMs);
  return { at: wished, looks: { ...looks, insisted: insisted + 1 }, instead: putOff.id };
}

/** The same note at another time is another one: "Eye drops", in the morning and in the evening. */
function isAbout(before: number | undefined, wished: number): boolean {
  return before !== undefined && Math.abs(before - wished) < hourMs / 2;
}

/** Why this turn may not begin a routine that comes so often: it would look on in place of the notes. */
export function tooOftenToLook(context: ToolContext, spec: ScheduleSpec): string | undefined {
  const last = lookOf(context);
  if (!last) return undefined;
  const since = last.payload.looks?.since ?? last.createdAt;
  const leastMs = last.payload.looks?.agreedMs ?? Math.min(dayMs, (context.services.clock.now() - since) * share);
  if (shortestGap(spec, context.services.clock.now()) >= Math.min(leastMs, seldomMs)) return undefined;
  return `No note was set: I have looked since ${shownTime(context, since)} and nothing came of it, so one that repeats may come once a day. If somebody needs it more often, I ask them now.`;
}

/** The single note that began this turn, unless something new has come of it or a person has a word in it. */
function lookOf({ services, agent, runId }: ToolContext): Schedule | undefined {
  const run = services.runs.get(runId);
  if (!run || services.turns.personSpoke(agent.id, runId) || broughtNews(services, runId)) return undefined;
  return singleNoteOf(services, run);
}

function singleNoteOf({ scheduler }: ToolContext['services'], { origin }: Run): Schedule | undefined {
  const id = originScheduleId(origin);
  const note = id ? scheduler.get(id) : undefined;
  return note && isOnceSpec(note.spec) ? note : undefined;
}

/** The agent's turns in the same chat and on the same task, the newest first. */
function turnsHere({ services, agent, runId }: ToolContext): Run[] {
  const run = services.runs.get(runId);
  return services.runs
    .listTopLevel(agent.id, runsLookedAt)
    .filter((turn) => turn.conversationId === run?.conversationId && turn.taskId === run?.taskId);
}

/** Whether the agent has told anything within the last two weeks that it had not said before, or has changed a file. */
function toldNews(context: ToolContext, since: number): boolean {
  const { clock } = context.services;
  const known = new Set<string>();
  const looks = turnsHere(context).filter(({ startedAt = 0 }) => startedAt >= since);
  return looks.reverse().some(({ id, summary = '', startedAt = 0 }, nth) => {
    const words = keywordsOf(summary).filter((word) => !/\d/.test(word) && !known.has(word));
    for (const word of words) known.add(word);
    const isRecent = nth > 0 && startedAt > clock.now() - longestMs;
    return isRecent && (words.length >= fewestNewWords || broughtChange(context.services, id));
  });
}

/** The pace at which the agent goes on, once a person has answered what it asked of them here. */
function agreedPace(context: ToolContext): number | undefined {
  const { kv } = context.services;
  const before = turnsHere(context).filter(({ id }) => id !== context.runId);
  const last = before.find(({ id, trigger }) => trigger === 'message' || kv.get(asked, id) !== undefined);
  return last && kv.get<number>(asked, last.id);
}

function askToLookOn(context: ToolContext, note: string, since: number, paceMs: number): string {
  const { services, agent, runId, taskId, conversationId } = context;
  const now = services.clock.now();
  const pace = paceMs < dayMs ? `every ${countOf(Math.ceil(paceMs / minuteMs), 'minute')}` : 'once a day';
  const hearers = whoHearsOfTrouble(services, colleaguesBehind(services, runId), { conversationId, taskId });
  const why = `${agent.name} has stopped looking: nothing came of it since ${shownTime(context, since)}.`;
  const how = `Write to ${agent.name} whether it should go on, ${pace}.`;
  const notice = {
    kind: 'blocker',
    title: `Should ${agent.name} go on looking?`,
    body: `${why} ${how} It was about: ${scrubbedPreview(services.secrets, note, 200)}`,
    tag: `looks:${agent.id}`,
    conversationId,
    taskId,
  } as const;
  services.kv.set(asked, runId, paceMs, now);
  if (conversationId) services.chats.status(conversationId, { type: 'note', text: `${why} ${how}` }, { runId });
  for (const person of hearers) services.notifications.notify({ person }, notice);
  const names = hearers.map((id) => memberDisplayName(services, id)).join(' and ');
  return `No note was set: I have looked since ${shownTime(context, since)}, and nothing came of it. I tell ${names} so now and ask whether I should go on, ${pace}. Once they have said yes I set the next note.`;
}

function shownTime({ services }: ToolContext, at: number): string {
  return dayAndTime(at, personZone(services), services.clock.now());
}

/** The least time between two of the next times at which a schedule comes; without end when it comes once. */
export function shortestGap(spec: ScheduleSpec, now: number): number {
  const times = nextFireTimes(spec, now, { count: maxPreviewTimes });
  return Math.min(...times.map((time, at) => (times[at + 1] ?? Infinity) - time), Infinity);
}
