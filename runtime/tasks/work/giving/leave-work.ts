import type { Task } from '../../../../common/records/task.ts';
import { agentOwnerOf, isPaused, rootTaskId } from '../../../../common/tasks/task-state.ts';
import { threadOf } from '../../../../common/threads.ts';
import { unreadTest } from '../../../org/agent-texts/unread.ts';
import { addressedSeqs, markAddressed } from '../../../org/delivery/addressed-marks.ts';
import { deliverHandedOver } from '../../../org/delivery/handed-over.ts';
import { chatCoalesceKey } from '../../../org/delivery/wake-keys.ts';
import type { Services } from '../../../services.ts';
import { wordsOfMeant } from '../../../turns/input/words-of.ts';
import { keepRepairNote } from '../../../turns/repair-notes.ts';
import { colleaguesIn, type WhoseWords } from '../../../visibility/whose-words.ts';

/**
 * The agent no longer works on the task, or not for now. What was written in its room and not read yet goes to the agent that has
 * it now, as a new line would, and waits there while the work rests (`takeUpComments`). Without an agent it stays. Lines of other
 * chats may ask for anything, so they stay, too.
 */
export function leaveWork(services: Services, formerId: string, task: Task): void {
  const { db, wakes } = services;
  const owner = agentOwnerOf(task) ?? formerId;
  const roomId = rootTaskId(task);
  // Restored, it has the task again, and nobody would tell it once more what a person has answered.
  const isArchived = services.agents.get(formerId)?.archivedAt !== undefined;
  const threadOfWords = (words: WhoseWords) => threadOf({ colleagues: colleaguesIn(words) });
  db.tx(() => {
    for (const wake of wakes.waiting([formerId]).filter(({ taskId }) => taskId === task.id)) {
      const { id, reason, conversationId, coalesceKey, note, wokenBy } = wake;
      const line = { reason, conversationId, coalesceKey, note, wokenBy };
      if (reason === 'answer' && note && isArchived) keepRepairNote(services, formerId, threadOfWords(wokenBy), note);
      if (reason !== 'message') wakes.cancel(formerId, { taskId: task.id, reason });
      else if (conversationId !== roomId) {
        wakes.done([id]);
        wakes.wake({ ...line, agentId: formerId });
      } else {
        if (owner !== formerId) passAddressed(services, roomId, formerId, owner);
        if (rests(task)) wakes.done([id]);
        else if (owner !== formerId) {
          wakes.done([id]);
          wakes.wake({ ...line, agentId: owner, taskId: task.id });
        }
      }
    }
  });
}

/** Nobody is to work on it now: it is paused, or has yet to get an owner. */
function rests(task: Task): boolean {
  return isPaused(task) || task.assigneeKind === 'team';
}

/**
 * `before` rested until now: the agent that had it last is woken by what people wrote to it in the task's room and it has not
 * read. Gives the room, if there is something.
 */
export function takeUpComments(services: Services, before: Task): string | undefined {
  const agentId = lastWorkerOf(before);
  const conversationId = rootTaskId(before);
  // The PC where it works does the same once it hears of the change.
  if (!agentId || !rests(before) || services.pcs.agentElsewhere(agentId)) return undefined;
  // They may have been written while it worked on another PC.
  deliverHandedOver(services, agentId, conversationId);
  return wakeForComments(services, agentId, before);
}

/** For what waits for the agent in the task's room: it may have had the task before. Gives the room, if there is something. */
export function wakeForComments(services: Services, agentId: string, task: Task): string | undefined {
  const conversationId = rootTaskId(task);
  const wokenBy = wordsOfMeant(services, agentId, conversationId);
  const about = { agentId, conversationId, taskId: task.id, coalesceKey: chatCoalesceKey(conversationId) };
  if (wokenBy) services.wakes.wake({ ...about, reason: 'message', wokenBy });
  return wokenBy && conversationId;
}

/** The agent that has the task, or of one that is with the team, had it before. */
export function lastWorkerOf(task: Task): string | undefined {
  if (task.assigneeKind !== 'team') return agentOwnerOf(task);
  const given = task.ledger.changes?.findLast(({ kind, undone }) => kind === 'give' && undone === undefined);
  return given?.before.assigneeKind === 'agent' ? (given.before.assigneeId ?? undefined) : undefined;
}

function passAddressed(services: Services, roomId: string, formerId: string, owner: string): void {
  const addressed = addressedSeqs(services, formerId, roomId);
  const isUnread = unreadTest(services, formerId, roomId);
  for (const line of services.chats.messages(roomId))
    if (addressed.has(line.seq) && isUnread(line)) markAddressed(services, line, [owner]);
}
