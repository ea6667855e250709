import { isHumanId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import {
  agentOwnerOf,
  assigneeOf,
  giversOf,
  isClosedStatus,
  wasAnswered,
} from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { openQuestOf } from '../structure/quest-rules.ts';
import { titleAndId } from '../texts.ts';
import { type WorkWake, wakeOrNotify } from '../wake-or-notify.ts';
import { restingKey } from './news-of-end.ts';
import { notifyOfEnd } from './notify-of-end.ts';

/** A task whose end was undone. `before`: as it had ended, by `endedBy`. */
export interface Reopened {
  task: Task;
  before: Task;
  endedBy: string;
  by: string;
}

/** Agents that were told of the end may go by it already. */
export function tellAgentsReopened(services: Services, reopened: Reopened): void {
  const { task, before, by } = reopened;
  const { tasks, turns, pcs, db, wakes } = services;
  const quest = wasAnswered(before) ? undefined : openQuestOf(services, task);
  const end = before.status === 'done' ? 'done' : 'dropped';
  const note = `${titleAndId(task, 120)} is not ${end} after all: ${memberDisplayName(services, by)} has opened it again. What I began because it was ${end} waits until it is.`;
  const told = toldOf([...giversOf(task), (quest && agentOwnerOf(quest)) ?? []].flat(), reopened);
  for (const agentId of told.filter((id) => !isHumanId(id) && id !== assigneeOf(task) && !pcs.agentElsewhere(id))) {
    if (wakes.cancelKey(agentId, restingKey(task.id))) continue;
    const about = quest && agentOwnerOf(quest) === agentId ? quest : task;
    const news: WorkWake = { reason: 'child', taskId: about.id, note, wokenBy: wordsOfTasks(task) };
    // It may have ended for good before the turn had read this.
    const wake = () => !isClosedStatus(tasks.repo.get(task.id)?.status) && wakeOrNotify(services, agentId, news);
    const atWork = turns.activity().filter((turn) => turn.agentId === agentId && turn.taskId === about.id);
    if (atWork.length === 0) wake();
    db.afterCommit(() => {
      for (const { runId } of atWork) turns.tellFirst(runId, note, wake);
    });
  }
}

export function tellPeopleReopened(services: Services, reopened: Reopened): void {
  const { task, by } = reopened;
  for (const id of toldOf([...giversOf(task), assigneeOf(task)], reopened).filter(isHumanId))
    notifyOfEnd(services, id, task, 'reopened', memberDisplayName(services, by));
}

function toldOf(ids: readonly string[], { before, endedBy, by }: Reopened): string[] {
  const others = [endedBy, by, systemId, wasAnswered(before) ? before.createdBy : endedBy];
  return before.result?.quiet ? [] : [...new Set(ids)].filter((id) => id && !others.includes(id));
}
