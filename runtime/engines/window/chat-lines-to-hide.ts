import { dayMs } from '../../../common/time/durations.ts';
import { tokensForChars } from '../shared/tokens-for-chars.ts';
import type { PlanEntry, WindowItem } from './window-item.ts';

const keptMs = 2 * dayMs;
const keptTokens = 24_000;
const reason = 'an older chat line – chat.read finds it by date';

export interface WindowLine extends Pick<WindowItem, 'itemId' | 'state' | 'nested'> {
  /** Larger for newer lines. */
  order: number;
  createdAt: number;
  tokens: number;
  condensed?: string;
}

/** Age counts from the newest line, not from now: an agent that rested for a week keeps its last conversation. */
export function chatLinesToHide(lines: readonly WindowLine[], protectedIds: ReadonlySet<string>): PlanEntry[] {
  const shown = lines.filter(({ state, nested }) => state !== 'hidden' && !nested);
  const [newest, ...older] = shown.sort((a, b) => b.order - a.order);
  if (!newest) return [];
  const plan: PlanEntry[] = [];
  let newerTokens = tokensOf(newest);
  for (const line of older) {
    const { itemId } = line;
    const isOld = newest.createdAt - line.createdAt > keptMs || newerTokens >= keptTokens;
    if (isOld && !protectedIds.has(itemId)) plan.push({ itemId, state: 'hidden', saves: tokensOf(line), reason });
    newerTokens += tokensOf(line);
  }
  return plan;
}

function tokensOf({ state, condensed = '', tokens }: WindowLine): number {
  return state === 'condensed' ? tokensForChars(condensed.length) : Math.max(0, tokens);
}
