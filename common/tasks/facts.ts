import type { TaskLedger } from '../records/task-ledger.ts';

export const maxFacts = 20;

/** In place. A fact that stands already moves to the end. */
export function addFact(ledger: TaskLedger, fact: string): void {
  ledger.facts = [...(ledger.facts ?? []).filter((known) => known !== fact), fact].slice(-maxFacts);
}
