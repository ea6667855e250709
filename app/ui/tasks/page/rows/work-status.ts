import { isOpenTask } from '../../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../../common/text/cut-text.ts';
import { threadNews } from '../../../conversation/chat-list/thread-news.ts';
import { takesPart } from '../../../data/taking-part.ts';
import type { TaskRecord } from '../../../data/tasks/task-records.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { isRunning } from '../../board/task-board.ts';
import { partsOf, recordsOf } from '../../board/task-parts.ts';
import { isAskTodo, isPersonTask, taskOwner } from '../../task-rules.ts';
import { doneText, needsYouText, taskWho } from '../../task-texts.ts';
import { holdUpText } from '../../work-state.ts';

/** The part of the work that its row speaks of. */
export function focusPart(task: TaskRecord, parts: readonly TaskRecord[]): TaskRecord {
  const runPart = isRunning(task) ? undefined : parts.find(isRunning);
  if (runPart || !isPersonTask(task)) return runPart ?? task;
  const working = parts.filter((part) => isOpenTask(part) && !isPersonTask(part));
  return working.find(({ status }) => status === 'open') ?? working[0] ?? task;
}

export function pendingAsk(task: TaskRecord): TaskRecord | undefined {
  return [...partsOf(task.id), ...recordsOf(task.waitingOn?.ids ?? [])].find(isAskTodo);
}

export function workStatusText(task: TaskRecord, focus: TaskRecord, now: number, zone: string): string {
  const [owner, title] = [taskWho(taskOwner(focus)), cutText(focus.title, 60)];
  const suffix = focus === task ? '' : ` · ${title}`;
  const holdUp = holdUpText(focus, now, zone);
  const before = recordsOf(focus.dependsOn ?? []).find(isOpenTask);
  if (task.status === 'done') return doneText(task, now, zone);
  if (!takesPart(task)) return pcText('goes on without this PC');
  if (pendingAsk(focus)) return needsYouText + suffix;
  if (isRunning(focus)) return `${owner} is on ${focus === task ? 'it' : title}`;
  if (holdUp) return holdUp.replace(/^Waiting on/, 'waits on') + suffix;
  if (before) return `after ${before.title}${suffix}`;
  if (focus.assigneeKind === 'team') return 'Tamsel picks its owner';
  if (threadNews(task.id)) return `new message for you${suffix}`;
  return focus === task ? 'open' : `${owner} has ${title}`;
}
