import type { Run } from '../../../common/records/run.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { didMoreThanOrganise } from '../../org/delivery/brakes/run-did-work.ts';
import type { Services } from '../../services.ts';
import { colleaguesAround, heardFromOutside } from './circle-store.ts';
import { dueWakes, idsOf, type TurnWork } from './claim-work.ts';

const maxTurns = 30;
const windowMs = 3 * hourMs;
const colleaguesReasons = ['message', 'task', 'child', 'review'];

/**
 * Agents can keep each other busy by messages and tasks in turn, or themselves by notes, which the brakes of a chat and of a task do not see.
 * Puts the work off when that is all the agent and its colleagues did of late, and says whether it did.
 */
export function restFromCircle(services: Services, { agent }: TurnWork): boolean {
  if (!isInCircle(services, agent.id)) return false;
  services.wakes.release(idsOf(dueWakes(services, agent.id)), services.clock.now() + windowMs);
  services.log.warn('agent rests: only busy with colleagues', { agentId: agent.id });
  services.notifications.notify({
    kind: 'blocker',
    title: `${agent.name} takes a rest`,
    body: `Its last ${maxTurns} turns went into messages, tasks and notes among agents, and nobody did any of the work. It goes on in ${windowMs / hourMs} hours, or when you write to the team.`,
    tag: `circle:${agent.id}`,
  });
  return true;
}

function isInCircle(services: Services, agentId: string): boolean {
  const { runs, db, clock } = services;
  const turns = runs.listTopLevel(agentId, maxTurns);
  const since = turns.at(-1)?.startedAt ?? 0;
  if (turns.length < maxTurns || since <= clock.now() - windowMs) return false;
  if (!turns.every((turn) => colleaguesReasons.includes(turn.trigger) || isOwnNote(services, turn))) return false;
  const taskIds = turns.flatMap(({ taskId }) => taskId ?? []);
  const circle = [...new Set([agentId, ...colleaguesAround(db, agentId, taskIds, since)])];
  if (circle.some((id) => heardFromOutside(db, id, since))) return false;
  return circle
    .flatMap((id) => runs.listTopLevel(id, 2 * maxTurns))
    .every(({ id, startedAt = 0 }) => startedAt < since || !didMoreThanOrganise(services, id));
}

/** An agent that sets itself a new note each time runs in a circle alone. */
function isOwnNote({ scheduler }: Services, { trigger, origin }: Run): boolean {
  const id = trigger === 'schedule' ? origin?.source.replace(/^schedule:/, '') : undefined;
  const spec = id ? scheduler.get(id)?.spec : undefined;
  return spec !== undefined && isOnceSpec(spec);
}
