import { clamp } from '../../../../common/clamp.ts';
import { foldText } from '../../../../common/text/fold-text.ts';

interface ListState {
  open: boolean;
  /** The highlighted option; −1 for none. */
  active: number;
}

interface KeyStep {
  state: ListState;
  /** The state's active option is chosen. */
  commit: boolean;
  handled: boolean;
}

export const closedList: ListState = { open: false, active: -1 };

const pageSize = 10;
const typeAheadMs = 600;

export function selectKeyStep(
  state: ListState,
  { key, altKey }: { key: string; altKey?: boolean },
  count: number,
  selected: number,
): KeyStep {
  const ignored = { state, commit: false, handled: false };
  if (count === 0) return ignored;
  const at = clamp(state.open && state.active >= 0 ? state.active : selected, 0, count - 1);
  const targets: Record<string, number> = state.open
    ? { ArrowDown: at + 1, ArrowUp: at - 1, PageDown: at + pageSize, PageUp: at - pageSize, Home: 0, End: count }
    : { ArrowDown: at, ArrowUp: at, Home: 0, End: count };

  if (state.open && key === 'Escape') return { state: closedList, commit: false, handled: true };
  if (state.open && (key === 'Tab' || (key === 'ArrowUp' && altKey))) {
    return { state: { open: false, active: at }, commit: true, handled: key !== 'Tab' };
  }
  const target = targets[key];
  if (target === undefined) return ignored;
  return { state: { open: true, active: clamp(target, 0, count - 1) }, commit: false, handled: true };
}

/** The letters typed in one go. */
export class TypeAhead {
  #text = '';
  #at = Number.NEGATIVE_INFINITY;

  push(key: string, now: number): string {
    this.#text = now - this.#at > typeAheadMs ? key : this.#text + key;
    this.#at = now;
    return this.#text;
  }
}

/** The option that begins with the typed text, or −1. One letter pressed again and again walks through its options. */
export function typeAheadMatch(labels: readonly string[], typed: string, current: number): number {
  const letters = new Set(foldText(typed));
  if (letters.size === 0) return -1;
  const [wanted, start] =
    letters.size === 1 ? [[...letters].join(''), current + 1] : [foldText(typed), Math.max(0, current)];
  const order = labels.map((_, step) => (start + step) % labels.length);
  return order.find((index) => foldText(labels[index] ?? '').startsWith(wanted)) ?? -1;
}
