import { keepNewest } from '../../../common/keep-newest.ts';
import { callKey } from '../../tools/pipeline/call-journal.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { computerActor } from '../computer-actor.ts';

/** What the person read of a call that they were asked about. */
interface AskedWindows {
  /** The programs in whose windows it works. */
  apps: string[];
  /** Their numbers, on this PC. */
  windows?: (number | undefined)[];
  /** The programs that were on the screen, where the question was about all of it. */
  onScreen?: string[];
  /** The window that gets its keys: the one in front then, or which the call itself has brought there. */
  front?: number;
}

const mostCalls = 200;
const calls = new WeakMap<object, Map<string, AskedWindows>>();

export function noteAsked(context: ToolContext, asked: AskedWindows): void {
  const { computer } = context.services;
  const noted = calls.get(computer) ?? new Map<string, AskedWindows>();
  calls.set(computer, noted.set(callKey(context), asked));
  keepNewest(noted, mostCalls);
}

/** Nothing where agents may use every program without a question. */
export function askedOf(context: ToolContext): AskedWindows | undefined {
  return calls.get(context.services.computer)?.get(callKey(context));
}

/** Brings a window forward for the keys that follow in this call. */
export async function bringForward(context: ToolContext, window: number) {
  const asking = { caller: computerActor(context), signal: context.signal };
  const result = await context.services.computer.focusWindow(window, asking);
  const asked = askedOf(context);
  if (asked && result.focused) noteAsked(context, { ...asked, front: window });
  return result;
}
