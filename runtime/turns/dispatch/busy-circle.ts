import { originScheduleId } from '../../../common/origin.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { workedSince } from '../../org/delivery/brakes/worked-since.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { isCheckIn } from '../check-ins/check-in-wake.ts';
import { colleaguesAround, heardFromOutside, isNewFromPerson, runsOf, workersBelow } from './circle-store.ts';
import { dueWakes, idsOf, type TurnWork } from './claim-work.ts';

const maxTurns = 30;
const windowMs = 3 * hourMs;
const colleaguesReasons = ['message', 'task', 'child', 'review'];
const namespace = 'circle-rests';

interface Rest {
  /** When the turns began that it rests from. */
  since: number;
  until: number;
}

/**
 * Agents can keep each other busy by messages and tasks in turn, or themselves by notes, which the brakes of a chat and of a task do not see.
 * Puts the team's wakes off when that is all the agent and its colleagues did of late, and says whether it did.
 */
export function restFromCircle(services: Services, { agent, ...work }: TurnWork): boolean {
  endRests(services);
  if (!isFromTeam(services, work)) return false;
  const { wakes, kv, clock } = services;
  const going = kv.get<Rest>(namespace, agent.id);
  const rest = going ?? newRest(services, agent.id);
  if (!rest) return false;
  const putOff = dueWakes(services, agent.id).filter((wake) => isFromTeam(services, wake));
  services.db.tx(() => {
    kv.set(namespace, agent.id, rest, clock.now());
    wakes.release(idsOf(putOff), 'rest', { dueAt: rest.until });
  });
  if (!going) tellOfRest(services, agent);
  return true;
}

function tellOfRest({ log, notifications }: Services, { id, name }: TurnWork['agent']): void {
  log.warn('agent rests: only busy with colleagues', { agentId: id });
  notifications.notify({
    kind: 'blocker',
    title: `${name} takes a rest`,
    body: `Its last ${maxTurns} turns went into messages, tasks and notes among agents, and nobody did any of the work. It goes on in ${windowMs / hourMs} hours, or when you write to the team.`,
    tag: `circle:${id}`,
  });
}

/** Once a person has had a word, or somebody worked, what was put off is due for each of the team. */
function endRests(services: Services): void {
  const { kv, wakes, clock } = services;
  for (const { key: agentId, value: rest } of kv.list<Rest>(namespace)) {
    if (rest && clock.now() < rest.until && isIdle(services, agentId, rest.since)) continue;
    const putOff = wakes.list(agentId).filter(({ claimedAt, dueAt }) => !claimedAt && dueAt === rest?.until);
    services.db.tx(() => {
      kv.delete(namespace, agentId);
      wakes.release(idsOf(putOff), 'rest', { dueAt: clock.now() });
    });
  }
}

function newRest(services: Services, agentId: string): Rest | undefined {
  const now = services.clock.now();
  const turns = services.runs.listTopLevel(agentId, maxTurns);
  const since = turns.at(-1)?.startedAt ?? 0;
  if (turns.length < maxTurns || since <= now - windowMs) return undefined;
  if (!turns.every((turn) => isFromTeam(services, { ...turn, reason: turn.trigger }))) return undefined;
  return isIdle(services, agentId, since) ? { since, until: now + windowMs } : undefined;
}

/** Whether the agent and all around it only talked and handed out work since then, and no person had a word. */
function isIdle({ db, runs }: Services, agentId: string, since: number): boolean {
  const taskIds = runs.listTopLevel(agentId, maxTurns).flatMap(({ taskId }) => taskId ?? []);
  const circle = [agentId, ...colleaguesAround(db, agentId, taskIds, since)];
  if (heardFromOutside(db, circle, since)) return false;
  return !workedSince(db, runsOf(db, [...circle, ...workersBelow(db, agentId, since)], since), since);
}

interface Cause extends Pick<Wake, 'origin' | 'taskId'> {
  reason: string;
  /** When the turn began; a wake has none yet. */
  startedAt?: number;
}

/** Its own notes too: an agent that sets itself a new one each time runs in a circle alone. */
function isFromTeam({ scheduler, db }: Services, { reason, origin, taskId, startedAt = Infinity }: Cause): boolean {
  if (taskId && isNewFromPerson(db, taskId, startedAt)) return false;
  if (colleaguesReasons.includes(reason) || isCheckIn({ origin })) return true;
  const id = reason === 'schedule' ? originScheduleId(origin) : undefined;
  const spec = id ? scheduler.get(id)?.spec : undefined;
  return spec !== undefined && isOnceSpec(spec);
}
