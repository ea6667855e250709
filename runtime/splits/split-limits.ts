import { cutText } from '../../common/text/cut-text.ts';

export const splitLimits = {
  /** Also the most parts a group holds. */
  partsPerCall: 100,
  activeGroupsPerAgent: 3,
  attempts: 2,
  resultChars: 24_000,
  /** What one call reads of results. */
  readChars: 50_000,
  briefChars: 12_000,
  titleChars: 80,
  goalChars: 400,
  returnsChars: 400,
} as const;

/** What a part's hardest step asks: a line-by-line check, a long way over many steps, or a sense of meaning and tone. */
export const partNeeds = ['check', 'chain', 'judgment'] as const;

/** Begins the summary of a part's message to the agent that split the work. */
export const toOriginPrefix = 'To my origin:';

export const sessionTooLargeReason = "the parent session exceeds the worker model's limit";

export function askedLine({ brief, returns }: { brief: string; returns?: string }): string {
  return `Asked: ${cutText(brief, 300)}${returns ? ` → back: ${cutText(returns, 160)}` : ''}`;
}
