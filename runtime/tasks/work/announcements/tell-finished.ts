import { setFields } from '../../../../common/columns.ts';
import { isHumanId, systemId } from '../../../../common/ids.ts';
import { listPortion } from '../../../../common/portion.ts';
import type { Task } from '../../../../common/records/task.ts';
import {
  agentOwnerOf,
  assigneeOf,
  assignerOf,
  giversOf,
  isPaused,
  waitsOnMember,
  wasAnswered,
} from '../../../../common/tasks/task-state.ts';
import { countOf, cutText } from '../../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { workReasons } from '../../wakes/wake.ts';
import { afterWrite } from '../after-write.ts';
import { followItemTask } from '../structure/checklist-items.ts';
import { openQuestOf, questOwnedBy } from '../structure/quest-rules.ts';
import { closeQuestTodos, openTodosOf } from '../structure/quest-todos.ts';
import { readyKey, releaseDependents, releasedBy } from '../structure/release-dependents.ts';
import { stopTaskTurns } from '../taken/stop-task-turns.ts';
import { questClosedPrefix, quotedTitle, titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { restingNews } from './news-of-end.ts';
import { notifyOfEnd } from './notify-of-end.ts';
import { resultText } from './result-text.ts';
import { tellHolder } from './tell-holder.ts';

const maxListed = 6;
const maxEvidence = 8;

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

/** Tells everybody through whose hands a finished task went, the last giver first. */
function tellGiver(services: Services, task: Task, by: string, toldAlready?: string): void {
  if (task.result?.quiet) return;
  const owner = assigneeOf(task);
  const end = task.status === 'done' ? 'done' : 'dropped';
  // Whoever asked waits for the answer, also where its holder had told them to ask.
  const isWithdrawn = end === 'dropped' && isHumanId(by) && by !== owner;
  const givers = [...new Set([...giversOf(task), ...(isWithdrawn ? [task.createdBy] : [])])].filter(Boolean);
  for (const [index, giver] of givers.entries()) {
    if ([by, owner, systemId, toldAlready].includes(giver)) continue;
    if (isHumanId(giver))
      notifyOfEnd(services, giver, task, end, memberDisplayName(services, by), task.result?.summary);
    else wakeGiver(services, task, giver, givers[index - 1] ?? owner);
  }
}

function wakeGiver(services: Services, task: Task, giver: string, receiver: string): void {
  const owner = assigneeOf(task);
  const passedOn = receiver === owner ? '' : ` – ${memberDisplayName(services, owner)} had it at the end`;
  const news = `${titleAndId(task, 120)}, which I gave ${memberDisplayName(services, receiver)}, is ${task.status}${passedOn}.`;
  const quest = questOwnedBy(services, task, giver);
  const where = quest ? { taskId: quest.id } : { taskId: task.id, key: `child:${task.id}` };
  const about = { ...where, ...restingNews(services, task) };
  const note = [news, ...resultLines(services, task, true)].join('\n');
  wakeOrNotify(services, giver, { reason: 'child', ...about, note, wokenBy: wordsOfTasks(task) });
}

/** Tells the agent that owns a quest that one of its to-dos has ended. Gives that agent when it was told. */
function tellQuestOwner(services: Services, todo: Task, by: string): string | undefined {
  const quest = openQuestOf(services, todo);
  const owner = quest && agentOwnerOf(quest);
  if (!quest || !owner || owner === by || isPaused(quest)) return undefined;
  const stillOpen = openTodosOf(services, quest);
  if (agentOwnerOf(todo) === owner && stillOpen.length > 0) return undefined;

  const ownerName = (task: Task) => memberDisplayName(services, assigneeOf(task));
  const how = todo.status === 'dropped' ? 'dropped' : `finished (${verificationWords(todo)})`;
  const lines = [
    `${ownerName(todo)} ${how} ${titleAndId(todo, 120)}, a to-do of my quest ${quotedTitle(quest, 120)}.`,
    ...resultLines(services, todo, assignerOf(todo) === owner),
  ];
  const { items, rest } = listPortion(stillOpen, maxListed, (left) => `${left} more`);
  const listed = [...items.map((open) => `${quotedTitle(open, 60)} (${ownerName(open)})`), ...(rest ? [rest] : [])];
  if (listed.length > 0) lines.push(`Still open: ${listed.join(', ')}.`);
  else lines.unshift(allEndedLine(services, quest));

  reopenWaitingQuest(services, todo, by);
  const about = { taskId: quest.id, wokenBy: wordsOfTasks(quest, todo), ...restingNews(services, todo) };
  wakeOrNotify(services, owner, { reason: 'child', ...about, note: lines.join('\n') });
  return owner;
}

/** A quest that waited on the owner of a finished to-do goes on, and waits again if that end is undone. */
function reopenWaitingQuest(services: Services, todo: Task, by: string): void {
  const quest = openQuestOf(services, todo);
  if (!quest || !waitsOnMember(quest, assigneeOf(todo))) return;
  services.tasks.mutate(quest.id, ({ ledger }, now) =>
    setFields(ledger, { released: releasedBy(ledger, todo.id, now) }),
  );
  services.tasks.update(quest.id, { status: 'open' }, by);
}

function allEndedLine({ tasks }: Services, quest: Task): string {
  const dropped = tasks.repo.children(quest.id).filter(({ status }) => status === 'dropped').length;
  const how = dropped > 0 ? `has ended, ${dropped} dropped` : 'is done';
  const condition = quest.doneWhen ? ` – it is done when ${withoutEnd(cutText(quest.doneWhen, 300), /\./)}` : '';
  return `Every to-do of ${quotedTitle(quest, 120)} ${how}${condition}.`;
}

/** A finished task's outcome for an agent; `asked` when that agent had asked for it. */
function resultLines(services: Services, task: Task, asked: boolean): string[] {
  const { doneWhen, result, status } = task;
  const lines: string[] = [];
  if (doneWhen) lines.push(`${asked ? 'I had asked' : 'Done when'}: ${cutText(doneWhen, 200)}`);
  if (result?.summary)
    lines.push(`${status === 'dropped' ? 'Why' : 'Result'}: ${paragraph(resultText(services, task, 1200))}`);
  const { items, rest } = listPortion(
    result?.evidence ?? [],
    maxEvidence,
    (left) => `- … ${left} more: tasks.list {"id":"${task.id}"} shows all`,
  );
  const evidence = items.map(({ label, ref }) => `- ${cutText(label, 160)}${ref ? `: ${cutText(ref, 300)}` : ''}`);
  return evidence.length > 0 ? [...lines, 'Evidence:', ...evidence, ...(rest ? [rest] : [])] : lines;
}

/** Notes about several tasks stand one below the other, a blank line apart. */
function paragraph(text: string): string {
  return text.replace(/\n\s*\n/g, '\n');
}

function verificationWords({ result }: Task): string {
  if (result?.verification === 'verified') return 'verified';
  if (result?.verification === 'reported_by_human') return 'reported by the person';
  return result?.verificationNote ? `claimed; ${cutText(result.verificationNote, 120)}` : 'claimed, not checked yet';
}
