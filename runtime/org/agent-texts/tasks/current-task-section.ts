import { isQuest } from '../../../../common/tasks/task-state.ts';
import { asLines } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { taskCard } from './task-card.ts';
import { taskFocusLines } from './task-focus-lines.ts';
import { taskWords } from './task-words.ts';

/** The task that a turn works on; empty for an unknown one. */
export function currentTaskSection(
  services: Services,
  taskId: string,
  reader: TurnReader,
  zone: string,
  currentChatId?: string,
): string {
  const task = reader.task(services.tasks.get(taskId));
  if (!task) return '';
  const wording = taskWords(services, reader.agentId, zone);
  const card = taskCard(services, task, wording, isQuest(task) ? '## Current quest' : '## Current to-do');
  const now = task.parentId && !isQuest(task) ? 'Its quest now:' : 'Now:';
  return asLines([card, now, ...taskFocusLines(services, task, reader, zone, { currentChatId })]);
}
