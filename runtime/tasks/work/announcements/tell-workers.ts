import { wordings } from '../../../../common/methods/task-fields.ts';
import type { Task } from '../../../../common/records/task.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { agentOwnerOf } from '../../../../common/tasks/task-state.ts';
import { brief, capitalized } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { wordsOfTasks } from '../../../turns/input/words-of.ts';
import { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { isPrivateWork } from '../is-private-work.ts';
import { titleAndId } from '../texts.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { differences } from './differences.ts';

const notesChars = 2000;

/** Whoever works by a task that was worded anew hears it before the next step: ten chairs may be four by now. */
export function tellWorkers(services: Services, before: Task, after: Task, by: string): void {
  const words = newWords(services, before, after);
  if (!words) return;
  const text = services.security.redact(
    `${capitalized(memberDisplayName(services, by))} has changed ${titleAndId(before, 120)} while I work. ${words}\nI go by this from now on, and put right what I did by the former words.`,
  );
  const isNewOrder = !isLiveAgentId(services, by) || before.title !== after.title || before.doneWhen !== after.doneWhen;
  const tell = () => {
    for (const { agentId, runId } of services.turns.activity()) {
      // What an agent notes and plans is its progress, but an order to whoever has the task.
      const concerns = isNewOrder || agentOwnerOf(after) === agentId;
      const isTold = agentId !== by && concerns && knows(services, { agentId, runId }, after);
      if (isTold) services.turns.tellFirst(runId, text, () => wakeWith(services, agentId, after, text));
    }
  };
  services.db.afterCommit(() => guarded(services.log, 'the turns on a changed task were not told', tell));
}

/** It works on the task, on its quest or on a part of it; or for the owner while it has the task, which may be any work. */
function knows(services: Services, { agentId, runId }: { agentId: string; runId: string }, task: Task): boolean {
  const reader = new TurnReader(services, agentId, runId);
  const work = services.tasks.repo.get(services.runs.get(runId)?.taskId ?? '');
  const isOfWork =
    work !== undefined && (work.id === task.id || work.parentId === task.id || task.parentId === work.id);
  const isHolders = agentOwnerOf(task) === agentId;
  if (!isHolders && (!isOfWork || isPrivateWork(services, task))) return false;
  return (isOfWork || reader.isOwner) && reader.seesTask(task);
}

/** It may have gone by the former words to its end. */
function wakeWith(services: Services, agentId: string, task: Task, note: string): void {
  wakeOrNotify(services, agentId, { reason: 'task', taskId: task.id, note, wokenBy: wordsOfTasks(task) });
}

/** Empty where what is to be done reads as before. */
function newWords(services: Services, before: Task, after: Task): string {
  const [was, is] = [before, after].map(({ ledger }) => checklistOf(ledger).map(({ text }) => text));
  const hasNewSteps = JSON.stringify(was) !== JSON.stringify(is);
  const isSame = wordings.every((name) => before[name] === after[name]);
  if (isSame && !hasNewSteps) return '';
  return [
    differences(services, before, after),
    before.notes !== after.notes && `Notes now: ${brief(after.notes ?? '(none)', notesChars)}`,
    hasNewSteps && `Steps now: ${is?.join(' · ') || '(none)'}`,
  ]
    .filter(Boolean)
    .join('\n');
}
