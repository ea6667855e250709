import { agentOwnerOf, isOpenTask } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { isTaskHeld } from '../data/agent-status.ts';
import { authorName, openWorkOf } from '../data/organisation.ts';
import type { TaskRecord } from '../data/tasks/task-records.ts';
import { isRunning } from './board/task-board.ts';
import { timePhrase, waitingText } from './task-texts.ts';

/** What keeps open work from going on now, wherever it is shown; nothing while somebody is on it. */
export function holdUpText(task: TaskRecord, now: number, zone: string): string | undefined {
  if (!isOpenTask(task) || isRunning(task)) return undefined;
  const wait = waitingText(task);
  if (wait) return wait;
  if (isTaskHeld(task)) return 'Waiting for an AI model';
  const { failed } = task.ledger;
  if (failed) {
    const next = failed.next > now ? `tried again ${timePhrase(failed.next, now, zone)}` : 'tried again in a moment';
    return `Failed: ${cutText(failed.why, 120).replace(/\.$/, '')} · ${next}`;
  }
  const owner = agentOwnerOf(task);
  return owner && openWorkOf(owner)?.stuck ? `${authorName(owner)} has stopped: write to it to go on` : undefined;
}
