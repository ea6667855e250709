import { countOf } from '../text/cut-text.ts';
import { presentTexts } from '../text/present-texts.ts';

export const spendKinds = ['tokens', 'purchase', 'subscription', 'ads', 'other'] as const;

type SpendKind = (typeof spendKinds)[number];

/** Money that an agent cost or spent. */
export interface SpendEntry {
  id: string;
  agentId: string;
  amount: number;
  /** Three capital letters. */
  currency: string;
  kind: SpendKind;
  /** What the amount is for. */
  ref?: string;
  createdAt: number;
}

/** In a time. Whoever tells the sums alone would hide what is not known. */
export interface Spent {
  sums: Pick<SpendEntry, 'amount' | 'currency'>[];
  /** Turns that were billed at a price that nobody knows. */
  unpriced: number;
}

/** "3 USD + 0.50 EUR + 1 turn at an unknown price" */
export function spentText({ sums, unpriced }: Spent): string {
  const amounts = sums.map(({ amount, currency }) => spendAmountText(amount, currency));
  return presentTexts([...amounts, unpriced > 0 && `${countOf(unpriced, 'turn')} at an unknown price`]).join(' + ');
}

/** "3 USD", "0.50 USD" */
export function spendAmountText(amount: number, currency: string): string {
  const rounded = Math.round(amount * 100) / 100;
  return `${Number.isInteger(rounded) ? rounded : rounded.toFixed(2)} ${currency}`;
}
