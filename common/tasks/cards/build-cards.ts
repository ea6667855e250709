import { dropUndefined } from '../../columns.ts';
import { humanId } from '../../ids.ts';
import type { Task } from '../../records/task.ts';
import { assigneeOf, isClosedStatus, isPaused } from '../task-state.ts';
import { askContext, askQuestion, questionKey, splitWaitReason } from './card-texts.ts';
import { cardAnswerKind, type WaitingCard } from './waiting-card.ts';

interface Gathered {
  ask?: Task;
  waiting: Task[];
}

/** The "Waiting on you" cards among these tasks: resting ones last, else the fuller and the older first. */
export function buildCards(tasks: readonly Task[], now: number, person = humanId): WaitingCard[] {
  return [...gather(tasks, person)]
    .map(([key, gathered]) => cardOf(key, gathered, now, person))
    .sort((a, b) => Number(a.later) - Number(b.later) || b.taskIds.length - a.taskIds.length || a.since - b.since);
}

function gather(tasks: readonly Task[], person: string): Map<string, Gathered> {
  const asks = new Map(tasks.filter((task) => isAskFor(task, person)).map((ask) => [ask.id, ask]));
  const firstAskIn = new Map([...asks.values()].reverse().map((ask) => [ask.parentId, ask]));
  const cards = new Map<string, Gathered>();
  for (const task of tasks) {
    const wait = task.waitingOn;
    if (task.status !== 'waiting' || !wait || isOwnedBy(task, person)) continue;
    const onPerson = wait.on === 'who' && wait.who === person;
    const awaited = wait.on === 'task' ? [...(wait.ids ?? []), ...(task.dependsOn ?? [])] : [];
    const ask = onPerson ? firstAskIn.get(task.id) : awaited.map((id) => asks.get(id)).find(Boolean);
    if (!ask && !onPerson) continue;
    const key = ask ? `ask:${ask.id}` : `q:${wait.gaveUp ? 'retry ' : ''}${questionKey(wait.why)}`;
    const card = cards.get(key) ?? { ask, waiting: [] };
    card.waiting.push(task);
    cards.set(key, card);
  }
  return cards;
}

function cardOf(key: string, { ask, waiting }: Gathered, now: number, person: string): WaitingCard {
  waiting.sort((a, b) => waitStart(a) - waitStart(b));
  const starts = waiting.map((task) => ({ who: assigneeOf(task), at: waitStart(task) }));
  if (ask) starts.unshift({ who: ask.createdBy, at: ask.createdAt });
  starts.sort((a, b) => a.at - b.at);
  const followUps = waiting.flatMap(({ waitingOn }) => waitingOn?.until ?? []);
  const isAhead = (time: number | undefined) => time !== undefined && time > now;
  const texts = ask
    ? { question: askQuestion(ask), context: askContext(ask) }
    : splitWaitReason(waiting[0]?.waitingOn?.why ?? '');
  const ids = waiting.map(({ id }) => id);
  return dropUndefined({
    key,
    ...texts,
    ...(!ask && waiting[0]?.waitingOn?.gaveUp ? { kind: 'retry' as const } : cardAnswerKind(ask)),
    askId: ask?.id,
    waiting: ids,
    taskIds: ask ? [ask.id, ...ids] : ids,
    from: [...new Set(starts.map(({ who }) => who))].filter((who) => who && who !== person),
    since: starts[0]?.at ?? now,
    later: waiting.every(({ waitingOn }) => waitingOn?.later && isAhead(waitingOn.until)) && (!ask || isAhead(ask.at)),
    until: followUps.length > 0 ? Math.min(...followUps) : undefined,
  });
}

function isAskFor(task: Task, person: string): boolean {
  const active = !isClosedStatus(task.status) && !isPaused(task);
  return active && task.kind !== 'quest' && isOwnedBy(task, person) && task.createdBy !== person;
}

function isOwnedBy(task: Task, person: string): boolean {
  return task.assigneeKind === 'human' && assigneeOf(task) === person;
}

function waitStart({ waitingOn, createdAt }: Task): number {
  return waitingOn?.since ?? createdAt;
}
