// A note or line that comes again and again ("every Monday: look through the invoices") needs little of what its agent has
// read and done since. By then no provider has that in its cache any more, and each request would pay for all of it.

import { originScheduleId } from '../../../common/origin.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { windowPlan } from '../../engines/window/window-plan.ts';
import type { Services } from '../../services.ts';
import { type ContextItem, isLive, refTarget } from '../ledger/context-item.ts';
import { shownTokens } from '../ledger/history/as-shown.ts';
import type { Entry } from '../ledger/read-entry.ts';
import { headerOf } from '../ledger/record/input-pieces.ts';
import type { AttemptContext } from './attempt-context.ts';

/** Providers keep a prompt for some minutes. While they do, all of it costs less than a part that they have not seen. */
const cachedMs = 10 * minuteMs;
/** A record of this size is shown whole, and so is what was done the last time. */
const smallTokens = 4000;
/** Of the lines since it was ordered, this much from either end: the order with its limits, and what was said last. */
const endTokens = 1500;

/**
 * What the turn is shown of its thread: the same turn the last time (the first time, the one in which it was ordered), what
 * was said in the chat since it was ordered, and what the agent keeps. Nothing: it is shown all. The thread itself stays as
 * it is.
 */
export function shownToRecurring(context: AttemptContext, entries: readonly Entry[]): Entry[] | undefined {
  const { services, store, turn } = context;
  const schedule = recurringSchedule(context);
  if (!schedule || shownTokens(entries) <= smallTokens) return undefined;
  const attempts = new Set([turn.runId, ...turn.unfinishedBefore.map(({ id }) => id)]);
  const isOwn = ({ runId = '' }: Entry) => attempts.has(runId);
  const before = entries.filter((entry) => !isOwn(entry));
  if (isInCache(services, before)) return undefined;

  const isSame = (entry: Entry) => scheduleBehind(services, entry) === schedule.id;
  const last = before.findLast((entry) => entry.createdAt <= schedule.createdAt || isSame(entry));
  // A single note is one of a row when the agent set it as the one before came.
  const setIn = services.runs.get(last?.runId ?? '');
  if (isOnceSpec(schedule.spec) && !originScheduleId(setIn?.origin)) return undefined;
  const since = before.filter(({ order, runId }) => order > (last?.order ?? 0) && runId !== last?.runId);
  const runs = new Map(since.map(({ runId = '' }) => [runId, services.runs.get(runId)]));
  const { taskId } = turn.work;
  // Work that went on in between needs all that it has done.
  if (taskId && [...runs.values()].some((run) => run?.taskId === taskId)) return undefined;

  const lastTime = finished(before.filter(({ runId }) => last && runId === last.runId));
  const order = orderedIn(services, before, schedule);
  const isInChat = ({ runId = '' }: Entry) =>
    runId === order?.runId || services.runs.get(runId)?.conversationId === schedule.conversationId;
  const said = [...saidBefore(services, before, order, last), ...since];
  const lines = bothEnds(said.filter((entry) => isLine(entry) && isInChat(entry)).map(withoutLongRest));
  const shown = new Map(lines.map((line) => [line.itemId, { ...line, kept: undefined }]));
  const isKept = ({ pinnedUntil = 0 }: Entry) => pinnedUntil > store.head().turns;
  return entries.flatMap((entry) => {
    if (isLive(entry)) return [];
    if (isOwn(entry) || isKept(entry)) return entry;
    // Without the calls that stood beside it, no provider takes back what it gave with an answer.
    return lastTime.get(entry.itemId) ?? shown.get(entry.itemId) ?? [];
  });
}

/** The last of the turn in which it was ordered. A note that the agent sets anew at each look goes back to the first. */
function orderedIn(services: Services, before: readonly Entry[], { createdAt }: Schedule): Entry | undefined {
  let setAt = createdAt;
  let setIn: Entry | undefined;
  for (const entry of before.toReversed()) {
    if (entry.createdAt > setAt) continue;
    setIn = entry;
    const behind = originScheduleId(services.runs.get(entry.runId ?? '')?.origin);
    const earlier = behind ? services.scheduler.get(behind) : undefined;
    if (!earlier || earlier.createdAt >= setAt) break;
    setAt = earlier.createdAt;
  }
  return setIn;
}

/** From the order up to the last time, without what came by itself and the answers to that. */
function saidBefore(services: Services, before: readonly Entry[], order?: Entry, last?: Entry): Entry[] {
  if (!order || !last || order.runId === last.runId) return [];
  const from = before.findIndex(({ runId }) => runId === order.runId);
  const then = before.slice(from).filter((entry) => entry.order < last.order && entry.runId !== last.runId);
  const planned = new Set(then.filter((entry) => scheduleBehind(services, entry)).map(({ runId }) => runId));
  const isSaid = (entry: Entry) => refTarget(entry, 'msg') !== undefined && !scheduleBehind(services, entry);
  return then.filter((entry) => !planned.has(entry.runId) || isSaid(entry));
}

/** Unless the turn is about anything else, too. */
function recurringSchedule({ services, turn, input }: AttemptContext): Schedule | undefined {
  const { wakes, split } = turn.work;
  const lines = input.flatMap(({ pieces }) => pieces).filter((piece) => refTarget(piece, 'msg'));
  const reminders = wakes.flatMap((wake) => originScheduleId(wake.origin) ?? []);
  const [id, ...others] = new Set([...reminders, ...lines.map((piece) => scheduleBehind(services, piece))]);
  const isAlone =
    others.length === 0 && wakes.every((wake) => wake.reason === 'message' || originScheduleId(wake.origin));
  return id && isAlone && !split ? services.scheduler.get(id) : undefined;
}

/** The schedule that brought the agent something to read: it posted the line, or woke the agent with a note. */
function scheduleBehind(
  { chats, runs }: Services,
  item: Pick<ContextItem, 'kind' | 'ref' | 'runId'>,
): string | undefined {
  if (item.kind !== 'message') return undefined;
  const lineId = refTarget(item, 'msg');
  return lineId ? chats.message(lineId)?.meta.scheduleId : originScheduleId(runs.get(item.runId ?? '')?.origin);
}

/** Turns of this kind leave nothing of the thread there. */
function isInCache(services: Services, entries: readonly Entry[]): boolean {
  const since = services.clock.now() - cachedMs;
  const recent = new Set(entries.filter(({ createdAt }) => createdAt > since).map(({ runId }) => runId));
  for (const entry of entries)
    if (recent.has(entry.runId) && scheduleBehind(services, entry)) recent.delete(entry.runId);
  return recent.size > 0;
}

/** By id. Large outputs leave their beginning, and the handle that brings them back. */
function finished(entries: readonly Entry[]): Map<string, Entry> {
  const plan = shownTokens(entries) > smallTokens ? windowPlan(entries, { pinned: new Set(), runs: new Set() }) : [];
  const byId = new Map(entries.map((entry) => [entry.itemId, entry]));
  for (const { itemId, state, text } of plan) {
    const entry = byId.get(itemId);
    if (state === 'hidden') byId.delete(itemId);
    else if (entry) byId.set(itemId, { ...entry, state, condensed: text });
  }
  return byId;
}

function isLine(entry: Entry): boolean {
  return entry.kind === 'assistant' || refTarget(entry, 'msg') !== undefined;
}

/** An order of many pages leaves its beginning, in half of the room, and the handle that brings it back. */
function withoutLongRest(entry: Entry): Entry {
  if (entry.state !== 'keep' || shownTokens([entry]) <= endTokens) return entry;
  const words = entry.text.slice(headerOf(entry.text).length);
  return { ...entry, state: 'condensed', condensed: `${firstChars(words, endTokens)} …` };
}

function bothEnds(entries: readonly Entry[]): Entry[] {
  const all = shownTokens(entries);
  let before = 0;
  return entries.filter((entry) => {
    const tokens = shownTokens([entry]);
    before += tokens;
    return before <= endTokens || all - before + tokens <= endTokens;
  });
}
