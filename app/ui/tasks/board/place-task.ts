import { humanId, systemId } from '../../../../common/ids.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import { attentionOf, isHumanTodo } from '../../../../common/tasks/attention.ts';
import { ranksOf, todoOrder } from '../../../../common/tasks/task-order.ts';
import { assignerOf, isOpenTask, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import type { TimeRange } from '../../data/calendar/calendar-window.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { finishedAt } from '../../data/tasks/task-records.ts';
import { isPersonTask } from '../task-rules.ts';
import type { GroupPlace } from './ordered-groups.ts';

/** A task on a card stands there, and in none of these. */
export type Section = 'needs' | 'now' | 'later' | 'asked' | 'working' | 'waiting' | 'ended' | 'done';

/** Asked only as far as a task's place depends on them, so that a task follows no more than it must. */
export interface BoardFacts {
  task(id: string): TaskRecord | undefined;
  partsOf(id: string): TaskRecord[];
  isOnCard(id: string): boolean;
  /** Else it has ended for the person, whatever becomes of it. */
  takesPart(task: TaskRecord): boolean;
  isRunning(task: TaskRecord): boolean;
  /** Its room holds lines that the person has not read. */
  hasNews(id: string): boolean;
  otherOnly(): boolean;
  now(): number;
  today(): TimeRange;
}

/** The one section in which a task stands, if any, and its rank there. */
export function placeOnBoard(task: TaskRecord, facts: BoardFacts): (GroupPlace & { group: Section }) | undefined {
  if (!facts.takesPart(task))
    return isOpenTask(task) && !task.parentId ? { group: 'ended', order: [-task.createdAt] } : undefined;
  if (facts.isOnCard(task.id)) return undefined;
  const parent = task.parentId ? facts.task(task.parentId) : undefined;
  const parts = facts.partsOf(task.id);
  const running = [task, ...parts].some(facts.isRunning);
  if (isGiven(task, facts) && !(parent && isGiven(parent, facts))) {
    if (!isOpenTask(task)) return { group: 'asked', order: [0, -finishedAt(task)] };
    const rank = running ? 1 : waitsOnMember(task, humanId) ? 2 : 3;
    return { group: 'asked', order: [rank, -task.createdAt] };
  }
  if (!isOpenTask(task)) {
    // A permission that the person gave is no result.
    const listed = isDoneToday(task, facts) && !isRequest(task) && (!parent || isPersonTask(task));
    return listed ? { group: 'done', order: [finishedAt(task)] } : undefined;
  }

  const working = parts.filter((part) => isOpenTask(part) && !isPersonTask(part));
  const ofTodo = todoSection(task, facts);
  const own = isPersonTask(task);
  // Whoever is given a quest sees it in its parts, or as a whole while none is open.
  const ofPerson = ofTodo ?? (own && task.kind === 'quest' && !parts.some(isOpenTask) ? 'now' : undefined);
  if (ofPerson === 'needs' || (ofPerson && working.length === 0)) {
    // An agent stands still until such a question is answered, and nothing overdue may hide it.
    return { group: ofPerson, order: [Number(!isRequest(task)), ...ranksOf(task, todoOrder)] };
  }
  const covered = parts.some((part) => facts.isOnCard(part.id) || todoSection(part, facts) === 'needs');
  if (parent || covered || (own && working.length === 0)) return undefined;
  if (running || (own ? working : [task]).some(({ status }) => status !== 'waiting'))
    return { group: 'working', order: [Number(!running), -task.createdAt] };
  const waits = parts.flatMap(({ waitingOn }) => waitingOn?.since ?? []);
  return { group: 'waiting', order: [task.waitingOn?.since ?? Math.min(task.updatedAt, ...waits)] };
}

function todoSection(task: TaskRecord, facts: BoardFacts): ReturnType<typeof attentionOf> {
  if (!isHumanTodo(task)) return undefined;
  if (task.parentId && facts.task(task.parentId)?.kind === 'quest' && facts.otherOnly()) return undefined;
  return attentionOf(task, { now: facts.now(), endOfDay: facts.today().to });
}

/** Its result stays for today, and until the person has seen it. */
function isGiven(task: TaskRecord, facts: BoardFacts): boolean {
  // The app gives on what an archived agent leaves: whoever asked for it waits for it all the same.
  const giver = task.assignedBy === systemId ? task.ledger.givers?.at(-1) : assignerOf(task);
  if (giver !== humanId || isPersonTask(task)) return false;
  return isOpenTask(task) || isDoneToday(task, facts) || (task.status === 'done' && facts.hasNews(task.id));
}

function isDoneToday(task: TaskRecord, facts: BoardFacts): boolean {
  return task.status === 'done' && finishedAt(task) >= facts.today().from;
}
