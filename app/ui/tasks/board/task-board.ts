import { computed, effect, signal } from '@preact/signals';
import { humanId } from '../../../../common/ids.ts';
import { isHumanTodo } from '../../../../common/tasks/attention.ts';
import { buildCards } from '../../../../common/tasks/cards/build-cards.ts';
import { isOpenTask, waitsOnMember, waitsOnTasks } from '../../../../common/tasks/task-state.ts';
import { threadNews } from '../../conversation/chat-list/thread-news.ts';
import { liveRuns } from '../../data/organisation.ts';
import { todayRange } from '../../data/page-clock.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { takesPart } from '../../data/taking-part.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { isPersonTask } from '../task-rules.ts';
import type { GroupPlace } from './ordered-groups.ts';
import { OrderedGroups } from './ordered-groups.ts';
import type { BoardFacts, Section } from './place-task.ts';
import { placeOnBoard } from './place-task.ts';
import { partsOf, questOf, recordsOf } from './task-parts.ts';

// Where each task stands. Every task follows its own place, so a change costs the same however many tasks there are.

/** Of the person's to-dos, only those that lie in no quest are shown. */
export const otherOnly = signal(false);

const sections = new OrderedGroups();
const quests = new OrderedGroups();
const cardTasks = new OrderedGroups();
const onCard = new SignalMap<true>();
const inRun = new SignalMap<true>();
const followers = new Map<string, () => void>();

/** The person's to-dos that were answered a moment ago. They keep their place, or the next would slide under the pointer. */
const answered = new SignalMap<true>();
const answersOf = new Map<string, number>();
const answeredRestMs = 1500;

const facts: BoardFacts = {
  task: (id) => taskRecords.get(id),
  partsOf,
  isOnCard: (id) => onCard.has(id),
  takesPart,
  isRunning,
  hasNews: threadNews,
  otherOnly: () => otherOnly.value,
  now: pageNow,
  today: () => todayRange.value,
};

/** Whoever may not answer a card answers its ask as a to-do. */
export const waitingCards = computed(() =>
  canCall('tasks.answerCard') ? buildCards(recordsOf(cardTasks.idsIn('all')), pageNow()) : [],
);

export function idsInSection(section: Section): readonly string[] {
  return sections.idsIn(section);
}

/** The open quests that are the person’s or have parts of theirs, all other quests, and the to-dos that lie in none. */
export function questLines(kind: 'withYou' | 'aiOnly' | 'other'): readonly string[] {
  return quests.idsIn(kind);
}

export function isRunning(task: TaskRecord): boolean {
  return isOpenTask(task) && (task.running || inRun.has(task.id));
}

function questPlace(task: TaskRecord): GroupPlace | undefined {
  if (!isOpenTask(task) || !takesPart(task)) return undefined;
  const order = [-task.createdAt];
  const isWithYou = isPersonTask(task) || partsOf(task.id).some(isHumanTodo);
  if (task.kind === 'quest') return { group: isWithYou ? 'withYou' : 'aiOnly', order };
  return isPersonTask(task) && !questOf(task) ? { group: 'other', order } : undefined;
}

function cardPlace(task: TaskRecord): GroupPlace | undefined {
  if (!takesPart(task)) return undefined;
  const mayBeAsk = isHumanTodo(task) && task.createdBy !== humanId;
  const matters = mayBeAsk || waitsOnMember(task, humanId) || waitsOnTasks(task);
  return matters ? { group: 'all', order: [task.sort, task.createdAt] } : undefined;
}

export function justAnswered(id: string): boolean {
  return answered.has(id);
}

/** A repeating to-do is answered again and again, and stays open. */
function noteAnswer(id: string, task: TaskRecord | undefined): void {
  const before = answersOf.get(id);
  const answers = task?.assigneeKind === 'human' ? (task.ledger.doneCount ?? 0) + Number(!isOpenTask(task)) : undefined;
  if (answers === undefined) answersOf.delete(id);
  else answersOf.set(id, answers);
  if (before === undefined || answers === undefined || answers <= before) return;
  answered.set(id, true);
  setTimeout(() => answered.delete(id), answeredRestMs);
}

function place(id: string, task: TaskRecord | undefined): void {
  noteAnswer(id, task);
  if (!task || !answered.has(id)) sections.put(id, task && placeOnBoard(task, facts));
  quests.put(id, task && questPlace(task));
  cardTasks.put(id, task && cardPlace(task));
}

function follow(id: string): void {
  if (taskRecords.peek(id)) {
    if (!followers.has(id))
      followers.set(
        id,
        effect(() => place(id, taskRecords.get(id))),
      );
    return;
  }
  followers.get(id)?.();
  followers.delete(id);
  place(id, undefined);
}

const marks = (ids: string[]) => new Map(ids.map((id) => [id, true] as const));

effect(() => inRun.replace(marks(liveRuns.value.flatMap(({ taskId }) => taskId ?? []))));
effect(() => onCard.replace(marks(waitingCards.value.flatMap(({ taskIds }) => taskIds))));
taskRecords.watch(follow);
