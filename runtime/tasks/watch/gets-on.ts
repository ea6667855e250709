// Whether work that an agent took up the last morning is worth another one.

import { humanId } from '../../../common/ids.ts';
import type { Run } from '../../../common/records/run.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import type { Services } from '../../services.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { giveUpWork } from '../work/failed-work.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

const runsLookedAt = 50;

/** Others than before once anything has happened that may let the work go on. What the agent itself has noted is nothing of that kind. */
export function statesOf({ steps, ...task }: TaskView, agentId: string, tonight: number): string[] {
  const facts = [task, ...steps].map(({ id, status, at = Infinity, createdBy, ledger, files }) => {
    const ticked = ledger.checklist?.flatMap((point) => (point.done ? point.id : []));
    const isKnown = id === task.id || createdBy !== agentId || isClosedStatus(status);
    return isKnown && { id, isDone: isClosedStatus(status), isDue: at < tonight, ticked, files };
  });
  const byOthers = [task, ...steps].flatMap((one) => [
    ...(noterOf(one) === agentId ? [] : [[one.id, one.notes]]),
    ...(one.ledger.changes ?? []).flatMap((change) => (change.by === agentId ? [] : [change.id])),
  ]);
  return [facts.filter(Boolean), ...byOthers].map((state) => sha256Hex(JSON.stringify(state)).slice(0, 16));
}

/** The agent's turns since then that brought anything new. */
export function turnsThatGotOn(services: Services, agentId: string, since: number): Run[] {
  const turns = services.runs.listTopLevel(agentId, runsLookedAt);
  return turns.filter(({ id, startedAt = 0 }) => startedAt >= since && broughtNews(services, id));
}

/** Those for this work. One that began with all the open work may have meant any of it. */
export function newsOf({ id, steps }: TaskView, turns: readonly Run[]): string[] {
  const ids = [id, ...steps.map((step) => step.id)];
  const isAbout = ({ taskId, conversationId }: Run) => (taskId ? ids.includes(taskId) : !conversationId);
  return turns.filter(isAbout).map((turn) => `turn ${turn.id}`);
}

export function hasTried({ steps, ...task }: TaskView, agentId: string, since: number): boolean {
  return [task, ...steps].some((one) => noterOf(one) === agentId && one.updatedAt >= since);
}

function noterOf({ createdBy, ledger }: Task): string {
  return ledger.notedBy ?? createdBy;
}

/** Else it would lie there, and nobody would know. */
export function tellStuck(services: Services, { id: taskId, title }: TaskView, agentId: string): void {
  const name = memberDisplayName(services, agentId);
  const why = `${name} gets no further with this: it has added notes, but nothing came of it.`;
  const body = `${why} It goes on once you say how, or have it tried again.`;
  const [run] = services.runs.listTopLevel(agentId, 1);
  if (run) giveUpWork(services, taskId, { agentId, runId: run.id, why }, humanId);
  wakeOrNotify(services, humanId, { kind: 'blocker', title: cutText(title, 80), body, taskId });
}
