import type { Result } from '../../../../common/methods/methods.ts';
import type { Task } from '../../../../common/records/task.ts';
import { lastMoved } from '../../../../common/tasks/task-state.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { putTask, taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { messageOutbox, waitingDelivery } from './message-outbox.ts';
import type { KeptCall, StoredPress } from './stored-press.ts';
import { keptTag, sendCall, showAsPressed, waitingPresses } from './waiting-presses.ts';

interface PressedOn {
  task?: Task;
  title: string;
  receipt?: StoredPress['receipt'];
  /** Of a card that asks for several tasks: since when it has. */
  since?: number;
  /** It must not arrive hours later, or be kept in a browser. */
  countsNow?: boolean;
}

/**
 * A tick or an answer, and what the runtime says to it. Nothing when it has to wait for a link: then it stands among the lines
 * that wait, goes out in their order, and shows as done until then, over a reload too.
 */
export async function press<Call extends KeptCall>(
  call: Call,
  on: PressedOn,
): Promise<Result<Call['method']> | undefined> {
  if (on.countsNow) refuseWithoutLink();
  // No press may overtake an earlier one.
  else if (rpc.isOpen && waitingPresses.size > 0) await waitingDelivery.run();
  if (rpc.isOpen) {
    try {
      return (await sendCall(call)) as Result<Call['method']>;
    } catch (error) {
      if (on.countsNow || !failedWith(error, 'unavailable') || rpc.isOpen) throw error;
    }
  }
  await keep(call, on);
  return undefined;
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
  const stored: StoredPress = { id: idOf(call), at: Date.now(), call, title, seen, receipt };
  const before = task && taskRecords.peek(task.id);
  const undo = async () => {
    if (!waitingPresses.delete(stored.id)) return;
    await messageOutbox.remove(stored.id);
    if (before) putTask(before);
  };
  const action = before && !receipt ? { label: 'Undo', run: undo } : undefined;
  waitingPresses.add(stored.id);
  showAsPressed(stored);
  if (!rpc.isOpen) showToast({ title: 'Goes out once you are connected', body: title, tag: keptTag, action });
  await messageOutbox.put(stored);
  if (rpc.isOpen) await waitingDelivery.run();
}

/** The ids in it follow when they move. */
function idOf({ method, params }: KeptCall): string {
  if (method === 'blocks.answer') return `press:${params.messageId}:${params.blockIndex}`;
  if (method === 'tasks.answerCard') return `press:${params.ids.join(':')}`;
  const tick = method === 'tasks.update' && params.patch?.tick;
  return `press:${params.id}${tick ? `:${tick.id}` : ''}`;
}
