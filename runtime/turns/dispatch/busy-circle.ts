import { humanId } from '../../../common/ids.ts';
import type { Schedule } from '../../../common/records/schedule.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { isPersonWaiting } from '../answer/answer-rule.ts';
import { colleaguesAround, heardFromOutside, runsOf, workersBelow } from './circle-store.ts';
import { dueWakes, type TurnWork, wakeIds } from './claim-work.ts';
import { isFromOutside, scheduleOf } from './from-outside.ts';

const maxTurns = 30;
const windowMs = dayMs;
const restMs = 3 * hourMs;
/** This one lasts until a person has a word. */
const lastRest = 2;
const namespace = 'circle-rests';

interface Rest {
  /** When the turns began that it rests from. */
  since: number;
  until: number;
  /** The how many-th in a row. An older version had no others. */
  nth?: number;
  /** The person knows of the team's rests. */
  isTold?: boolean;
}

/**
 * The brake above all others, which each know one circle: after many turns that brought nothing new, a team's wakes are put
 * off. What a person or somebody outside began is never held. Says whether the work has to wait.
 */
export function restFromCircle(services: Services, { agent, wakes }: TurnWork): boolean {
  endRests(services);
  const { kv, clock } = services;
  const now = clock.now();
  const last = kv.get<Rest>(namespace, agent.id);
  const isFree = (wake: Wake) => isFromOutside(services, wake) || isPersonWaiting(services, agent.id, [wake]);
  if (wakes.some(isFree)) return false;
  const rest = last && isOn(last, now) ? last : newRest(services, agent.id);
  const isHeld = (wake: Wake) => !isFree(wake) && hasPart(scheduleOf(services, wake), rest?.since);
  if (!rest || !wakes.every(isHeld)) return false;
  const until = rest.until > now ? rest.until : now + restMs;
  services.db.tx(() => {
    kv.set(namespace, agent.id, { ...rest, until, isTold: true }, now);
    const putOff = dueWakes(services, agent.id).filter(isHeld);
    services.wakes.release(wakeIds(putOff), 'rest', { dueAt: until });
  });
  if (rest !== last && !rest.isTold) tellOfRest(services, agent);
  return true;
}

/** A single reminder from before has no part in it, and somebody may count on it. */
function hasPart(schedule: Schedule | undefined, since = 0): boolean {
  return !schedule || !isOnceSpec(schedule.spec) || schedule.createdAt >= since;
}

function tellOfRest({ log, notifications }: Services, { id, name }: TurnWork['agent']): void {
  log.warn('agent rests: nothing new for many turns', { agentId: id });
  notifications.notify(
    { person: humanId },
    {
      kind: 'blocker',
      title: `${name} takes a rest`,
      body: `${maxTurns} turns went by among the agents, and nothing new came of them: no step was finished and no new file was made. In ${restMs / hourMs} hours they try once more. If that brings nothing either, they wait until you write to them.`,
      tag: `circle:${id}`,
    },
  );
}

function isOn({ until, nth }: Rest, now: number): boolean {
  return now < until || nth === lastRest;
}

/** Once a person has had a word, or something new came about, what was put off is due for each of the team. */
function endRests(services: Services): void {
  const { kv, wakes, clock } = services;
  const now = clock.now();
  for (const { key: agentId, value: rest } of kv.list<Rest>(namespace)) {
    const isOver = !rest || (isOn(rest, now) ? !isIdle(services, agentId, rest.since) : now > rest.until + windowMs);
    if (!isOver) continue;
    const putOff = wakes.list(agentId).filter(({ claimedAt, dueAt }) => !claimedAt && dueAt === rest?.until);
    services.db.tx(() => {
      kv.delete(namespace, agentId);
      wakes.release(wakeIds(putOff), 'rest', { dueAt: now });
    });
  }
}

/** Whoever of a team reaches its limit: it shares its rests. */
function newRest(services: Services, agentId: string): Rest | undefined {
  const now = services.clock.now();
  const turns = services.runs.listTopLevel(agentId, maxTurns);
  const since = turns.at(-1)?.startedAt ?? 0;
  if (turns.length < maxTurns || since < now - windowMs) return undefined;
  const circle = circleOf(services, agentId, since);
  const [last] = circle.flatMap((id) => services.kv.get<Rest>(namespace, id) ?? []).sort((a, b) => b.until - a.until);
  const isShared = last !== undefined && isOn(last, now);
  if ((last && !isShared && since < last.until) || !isIdle(services, agentId, since, circle)) return undefined;
  if (runsOf(services.db, circle, since).some((run) => isFromOutside(services, run))) return undefined;
  if (isShared) return { ...last, since, isTold: true };
  const isNext = last !== undefined && isIdle(services, agentId, last.since);
  return { since, until: now + restMs, nth: isNext ? lastRest : 1, isTold: last !== undefined };
}

/** Whether nothing new came of what the agent and all around it did since then, and no person had a word. */
function isIdle(
  services: Services,
  agentId: string,
  since: number,
  circle = circleOf(services, agentId, since),
): boolean {
  const { db } = services;
  if (heardFromOutside(db, circle, since)) return false;
  const runs = runsOf(db, [...circle, ...workersBelow(db, agentId, since)], since);
  return !runs.some(({ id }) => broughtNews(services, id));
}

/** Whoever gave the work that waits belongs to it: a person may have ordered it through them. */
function circleOf({ db, runs, wakes }: Services, agentId: string, since: number): string[] {
  const work = [...runs.listTopLevel(agentId, maxTurns), ...wakes.list(agentId)];
  const taskIds = work.flatMap(({ taskId }) => taskId ?? []);
  return [agentId, ...colleaguesAround(db, agentId, taskIds, since)];
}
