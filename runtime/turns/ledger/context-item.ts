import { tokensForChars } from '../../engines/shared/tokens-for-chars.ts';

export const kindLetters = {
  message: 'm',
  tool: 't',
  skill: 's',
  reasoning: 'r',
  assistant: 'a',
  file: 'f',
  checkpoint: 'c',
} as const;

export type ItemKind = keyof typeof kindLetters;
export type ItemState = 'keep' | 'condensed' | 'hidden';

/** One piece of what an agent has read, said or done in a thread. */
export interface ContextItem {
  /** A kind letter and a number, such as "t17". */
  itemId: string;
  kind: ItemKind;
  runId?: string;
  order: number;
  createdAt: number;
  /** An estimate of its size in full. */
  tokens: number;
  title: string;
  state: ItemState;
  /** The state that the engine's context has; it follows `state` at the next turn. */
  applied: ItemState;
  condensed?: string;
  /** The last turn of its thread in which the window may not take it. */
  pinnedUntil?: number;
  origin?: { engine: string; model?: string };
  /** "msg:<id>" for a chat line, "item:<id>" for a run item. */
  ref?: string;
  reason?: string;
}

export const forGood = Number.MAX_SAFE_INTEGER;

/** The changing part of a prompt. It is kept only so that the next request repeats it, and is no item to the agent. */
export const liveRef = 'live';

export function isLive({ ref }: ContextItem): boolean {
  return ref === liveRef;
}

export function refTarget({ ref }: Pick<ContextItem, 'ref'>, kind: 'msg' | 'item'): string | undefined {
  return ref?.startsWith(`${kind}:`) ? ref.slice(kind.length + 1) : undefined;
}

/** The id that an agent means; "#12" is "m12". */
export function normalizeItemRef(text: string): string | undefined {
  const id = text.trim().toLowerCase().replace(/^#/, 'm');
  return /^[mtsrafc][1-9]\d{0,11}$/.test(id) ? id : undefined;
}

/** The tokens that an item takes in its present state. */
export function currentCost({ state, condensed = '', tokens }: ContextItem): number {
  if (state === 'hidden') return 0;
  return state === 'condensed' ? tokensForChars(condensed.length) : tokens;
}

export function totalCost(items: readonly ContextItem[]): number {
  return items.reduce((sum, item) => sum + currentCost(item), 0);
}

/** It was marked, and the engine's context does not show that yet. */
export function isPending({ state, applied }: ContextItem): boolean {
  return state !== applied;
}

/** The agent said or did it; the others it was given to read. */
export function isOwnWork({ kind }: ContextItem): boolean {
  return kind !== 'message' && kind !== 'file';
}

/** The thread last went on elsewhere, so a session of this engine lacks its end. */
export function hasMissedTurns(items: readonly ContextItem[], engine: string): boolean {
  const latest = items.findLast((item) => isOwnWork(item) && item.origin);
  return (latest?.origin?.engine ?? engine) !== engine;
}
