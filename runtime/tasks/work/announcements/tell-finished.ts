import { isHumanId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, assigneeOf, wasAnswered } from '../../../../common/tasks/task-state.ts';
import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { workReasons } from '../../wakes/wake.ts';
import { afterWrite } from '../after-write.ts';
import { followItemTask } from '../structure/checklist-items.ts';
import { openQuestOf } from '../structure/quest-rules.ts';
import { closeQuestTodos, openTodosOf } from '../structure/quest-todos.ts';
import { readyKey, releaseDependents } from '../structure/release-dependents.ts';
import { stopTaskTurns } from '../taken/stop-task-turns.ts';
import { questClosedPrefix, quotedTitle } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { resultText } from './result-text.ts';
import { tellGiver } from './tell-giver.ts';
import { tellHolder } from './tell-holder.ts';
import { reopenWaitingQuest, tellQuestOwner } from './tell-quest-owner.ts';

/** Everything that follows from the end of a task. */
export function tellFinished(services: Services, task: Task, by: string): void {
  const done = task.status === 'done';
  const droppedTodo = !done && task.assigneeKind === 'human';
  // The answer to an ask has a line and a wake of its own.
  const answered = wasAnswered(task);
  const withdrawn = droppedTodo && by === task.createdBy && isAgentId(by);
  let told = answered && isAgentId(task.createdBy) ? task.createdBy : undefined;

  afterWrite(
    services,
    task,
    () => !answered && !withdrawn && !task.result?.quiet && postFinishLine(services, task, by),
    () => services.wakes.cancelTask(task.id, workReasons),
    // The owner has finished without that news, and would have a turn with nothing to do.
    () => by === agentOwnerOf(task) && services.wakes.cancelKey(by, readyKey(task.id)),
    () => stopTaskTurns(services, task, by),
    () => closeQuestTodos(services, task),
    () => {
      if (answered) reopenWaitingQuest(services, task, by);
      else told = tellQuestOwner(services, task, by);
    },
    () => tellGiver(services, task, by, told),
    () => tellHolder(services, task, by),
    () => releaseDependents(services, task, done ? 'done' : 'dropped', answered ? task.createdBy : undefined),
    () =>
      guarded(services.log, 'a handed-over checklist item was not updated', () => followItemTask(services, task), {
        taskId: task.id,
      }),
    () => droppedTodo && reportDroppedAsk(services, task, by),
    () => services.tasks.emitStored(task.parentId),
    () => done && services.tasks.verifier.start(task, by),
  );
}

function postFinishLine(services: Services, task: Task, by: string): void {
  const done = task.status === 'done';
  const left = openTodosOf(services, task).length;
  const ended = left > 0 ? ` · ${countOf(left, 'open to-do')} ended` : '';
  const text = `${done ? 'Done' : 'Dropped'}: ${cutText(task.title, 60)}${ended}`;
  const details = { status: task.status, verification: task.result?.verification };
  services.tasks.line(task, { type: done ? 'task_done' : 'note', text, details }, by);
}

function reportDroppedAsk(services: Services, ask: Task, by: string): void {
  const { summary = '', answer } = ask.result ?? {};
  if (ask.kind === 'quest' || isHumanId(ask.createdBy) || answer !== undefined || isHumanId(by)) return;
  if (by === systemId && summary.startsWith(questClosedPrefix)) return;

  const byWhom = by === ask.createdBy ? '' : ` by ${memberDisplayName(services, by)}`;
  const why = summary ? ` (${resultText(services, ask, 200)})` : '';
  const news =
    `to ${memberDisplayName(services, assigneeOf(ask))} ${quotedTitle(ask, 120)} was dropped${byWhom} without their answer${why}. ` +
    'A question to the person never just disappears: does the work still need it? ' +
    'Then ask again (tasks.add for the person) or set the wait anew; otherwise close what waited on it with a line why.';
  const wokenBy = wordsOfTasks(ask);
  const wake = (agentId: string | undefined, taskId: string, note: string) => {
    if (agentId && agentId !== by)
      wakeOrNotify(services, agentId, { reason: 'child', key: `asked:${ask.id}`, taskId, note, wokenBy });
  };
  wake(ask.createdBy, ask.id, `My ask ${news}`);
  const quest = openQuestOf(services, ask);
  if (quest) wake(agentOwnerOf(quest), quest.id, `An ask in my quest ${news}`);
}

function isAgentId(id: string): boolean {
  return !isHumanId(id) && id !== systemId;
}
