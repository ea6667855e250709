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

/** "3 USD", "0.50 USD" */
export function spendAmountText(amount: number, currency: string): string {
  const rounded = Math.round(amount * 100) / 100;
  return `${Number.isInteger(rounded) ? rounded : rounded.toFixed(2)} ${currency}`;
}
