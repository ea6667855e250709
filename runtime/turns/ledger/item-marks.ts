import { cutText } from '../../../common/text/cut-text.ts';
import { type ContextItem, forGood, type ItemState } from './context-item.ts';

export interface Mark {
  itemId: string;
  state: ItemState;
  /** The agent's own fold, its restore, or the runtime making room in the window. */
  by: 'fold' | 'restore' | 'window';
  reason: string;
  condensed?: string;
  /** With a restore: true keeps the item for good, false lets a kept one go. */
  keep?: boolean;
}

export const maxCondensedChars = 4000;
const maxTokensForGood = 15_000;
const restoredTurns = 3;
const maxReasonChars = 300;

interface Pins {
  turn: number;
  /** The tokens that are kept for good already. */
  keptTokens: number;
}

/** The item as the mark leaves it; nothing when the mark does not apply. */
export function markedItem(item: ContextItem, mark: Mark, pins: Pins): ContextItem | undefined {
  const { state, by, condensed } = mark;
  if (item.kind === 'checkpoint' && by !== 'fold' && state !== 'keep') return undefined;
  if (state === 'condensed' && !condensed) return undefined;
  const text = state === 'condensed' && condensed ? cutText(condensed, maxCondensedChars) : item.condensed;
  const isNewText = item.applied === 'condensed' && text !== item.condensed;
  return {
    ...item,
    state,
    applied: isNewText ? 'keep' : item.applied,
    condensed: text,
    markReason: cutText(mark.reason, maxReasonChars),
    pinnedUntil: state === 'keep' ? pinAfter(item, mark, pins) : undefined,
  };
}

function pinAfter({ pinnedUntil, tokens }: ContextItem, { by, keep }: Mark, pins: Pins): number | undefined {
  if (by !== 'restore') return pinnedUntil;
  if (pinnedUntil === forGood) return keep === false ? undefined : forGood;
  if (keep && pins.keptTokens + tokens <= maxTokensForGood) return forGood;
  return Math.max(pinnedUntil ?? 0, pins.turn + restoredTurns);
}
