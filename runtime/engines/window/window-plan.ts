import { condensedCost } from './condensed-call.ts';
import { condensedOutput } from './condensed-output.ts';
import { isNativeShellCall, omittedShellCallsNote } from './native-shell-calls.ts';
import { isOutput, itemTokenEstimate, type PlanEntry, type WindowItem } from './window-item.ts';

const finishedWorkReason = 'finished work, kept as a trace';

interface PlanOptions {
  /** Items that must stay. */
  pinned: ReadonlySet<string>;
  /** The runs whose work is current: the running turn and the one before it. */
  runs: ReadonlySet<string>;
  /** When given, the outputs that are current, in place of those of `runs`. */
  recent?: ReadonlySet<string>;
}

/** Hides the reasoning of finished runs, and condenses their outputs where that saves anything. */
export function windowPlan(items: readonly WindowItem[], { pinned, runs, recent }: PlanOptions): PlanEntry[] {
  return items.flatMap((item): PlanEntry | [] => {
    const { itemId, runId } = item;
    if (!runId || item.state !== 'keep' || item.nested || pinned.has(itemId)) return [];
    const tokens = itemTokenEstimate(item);
    if (item.kind === 'reasoning' && tokens > 0 && !runs.has(runId)) {
      return { itemId, state: 'hidden', saves: tokens, reason: finishedWorkReason };
    }
    if (!isOutput(item) || (recent ? recent.has(itemId) : runs.has(runId))) return [];
    const text = condensedText(item);
    const saves = tokens - condensedCost(item, text);
    return saves > 0 ? { itemId, state: 'condensed', saves, text, reason: finishedWorkReason } : [];
  });
}

function condensedText({ call, text = '', origin }: WindowItem): string {
  if (call && isNativeShellCall(call, origin?.engine)) return omittedShellCallsNote(1);
  return condensedOutput(call?.output ?? text);
}
