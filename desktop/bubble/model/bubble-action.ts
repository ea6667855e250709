import { asObject } from '../../../common/json.ts';

const plain = [
  'view',
  'open',
  'close',
  'fold',
  'unfold',
  'shot',
  'moved',
  'unhear',
  'hold',
  'menu',
  'hide',
  'app',
  'hangup',
] as const;

/**
 * What the bubble's page reports. `take` numbers a recording whose sound it sent before, and `added` says how many of the
 * view's spoken words the text has: others may be on their way.
 */
export type BubbleAction =
  | { act: (typeof plain)[number] }
  | { act: 'drop'; index: number }
  | { act: 'move'; x: number; y: number }
  | { act: 'text'; text: string; added?: number }
  | { act: 'hear' | 'quick'; take: number }
  | { act: 'send'; text: string; added?: number; call?: true };

export function parseBubbleAction(value: unknown): BubbleAction | undefined {
  const { act, index, x, y, text, added, take, call } = asObject(value);
  const known = plain.find((word) => word === act);
  if (known) return { act: known };
  if (act === 'drop' && isNumber(index)) return { act, index };
  if (act === 'move' && isNumber(x) && isNumber(y)) return { act, x, y };
  if ((act === 'hear' || act === 'quick') && isNumber(take)) return { act, take };
  if (typeof text !== 'string') return undefined;
  const typed = { text, ...(isNumber(added) && { added }) };
  if (act === 'text') return { act, ...typed };
  return act === 'send' ? { act, ...typed, ...(call === true && { call }) } : undefined;
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
