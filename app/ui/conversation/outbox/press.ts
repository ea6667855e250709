import type { AskBlock } from '../../../../common/blocks/block.ts';
import type { EachField } from '../../../../common/columns.ts';
import type { Result } from '../../../../common/methods/methods.ts';
import type { Task } from '../../../../common/records/task.ts';
import { lastMoved } from '../../../../common/tasks/task-state.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { putTask, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { countsNow } from './counts-now.ts';
import { messageOutbox, waitingDelivery, waitingLines } from './message-outbox.ts';
import { type KeptCall, type StoredPress, waitingPresses } from './stored-press.ts';
import { keptTag, pressId, sendCall, showAsPressed } from './waiting-presses.ts';

interface PressedOn {
  task?: Task;
  title: string;
  /** The question that is answered, where it stands in a line. */
  asked?: AskBlock;
  receipt?: StoredPress['receipt'];
  /** Of a card that asks for several tasks: since when it has. */
  since?: number;
}

/**
 * A tick, an answer or a new to-do, and what the runtime says to it. Nothing when it has to wait for a link: then it stands among
 * the lines that wait, goes out in their order, and shows as done until then, over a reload too.
 */
export async function press<Call extends KeptCall>(
  call: Call,
  on: PressedOn,
): Promise<Result<Call['method']> | undefined> {
  const ids = call.method === 'tasks.answerCard' ? call.params.ids : [];
  const mayWait = !countsNow(call, [on.task, ...ids.map((id) => taskRecords.peek(id))], on.asked);
  if (!mayWait) refuseWithoutLink();
  if (rpc.isOpen && !(mayWait && isBehind(call))) {
    try {
      return (await sendCall(call)) as Result<Call['method']>;
    } catch (error) {
      if (!mayWait || !failedWith(error, 'unavailable') || rpc.isOpen) throw error;
    }
  }
  await keep(call, on);
  return undefined;
}

/** No press overtakes an earlier one, and no answer what its author wrote before. */
function isBehind({ method }: KeptCall): boolean {
  return waitingPresses.list.peek().length > 0 || (method === 'blocks.answer' && waitingLines.size > 0);
}

/** For a yes to an agent's step, which would else be let through hours later. */
export function refuseWithoutLink(): void {
  if (rpc.isOpen) return;
  const text = pcText('This PC can’t be reached, and this counts only now. Answer it again once you are connected.');
  throw new Error(text);
}

async function keep(pressed: KeptCall, { task, title, receipt, since }: PressedOn): Promise<void> {
  const seen = task && { id: task.id, rev: task.rev, movedAt: lastMoved(task) };
  const call = pressed.method === 'tasks.answerCard' ? { ...pressed, params: { ...pressed.params, since } } : pressed;
  const stored: EachField<StoredPress> = { id: pressId(call), at: Date.now(), call, title, seen, receipt };
  const before = task && taskRecords.peek(task.id);
  const undo = async () => {
    if (!waitingPresses.peek(stored.id)) return;
    waitingPresses.delete(stored.id);
    await messageOutbox.remove(stored.id);
    if (before) putTask(before);
  };
  const action = before && !receipt ? { label: 'Undo', run: undo } : undefined;
  waitingPresses.set(stored.id, stored);
  showAsPressed(stored);
  // A new to-do is named below its field.
  if (!rpc.isOpen && call.method !== 'tasks.addLine')
    showToast({ title: 'Goes out once you are connected', body: title, tag: keptTag, action });
  await messageOutbox.put(stored);
  // What lies before it may take long, such as a film.
  if (rpc.isOpen) void waitingDelivery.run().catch(() => {});
}
