import { setTimeout as sleep } from 'node:timers/promises';
import type { ToolContext } from '../../tools/tool-context.ts';
import { computerActor } from '../computer-actor.ts';
import { whyNotFree } from '../sharing/not-free.ts';
import { listWindows } from './known-windows.ts';

const [leaveMs, everyMs] = [5000, 250];

export async function windowInFront(context: ToolContext): Promise<number | undefined> {
  return (await listWindows(context)).find(({ foreground }) => foreground)?.hwnd;
}

/**
 * The person has answered a question, maybe at this screen: waits until their hand has left the mouse, and brings the
 * window to the front again that they were asked about.
 */
export async function backToWork(context: ToolContext, front: number | undefined): Promise<void> {
  const { computer } = context.services;
  const asking = { caller: computerActor(context), signal: context.signal };
  for (const until = performance.now() + leaveMs; performance.now() < until; ) {
    const why = await computer.input.checkFree(asking).then(() => undefined, whyNotFree);
    if (!why) break;
    await sleep(everyMs, undefined, { signal: asking.signal });
  }
  const windows = await listWindows(context);
  const wasInFront = windows.find(({ hwnd }) => hwnd === front);
  if (!wasInFront) return;
  try {
    if (!wasInFront.foreground) await computer.focusWindow(wasInFront.hwnd, asking);
    // The press that answered is no work of theirs elsewhere.
    computer.looks.note(asking.caller);
  } catch {
    // What cannot be brought there fails at the step itself.
  }
}
