import { expect, test } from 'vitest';
import { goesOnUnpaid } from './checkouts.ts';
import type { StepFacts } from './step-facts.ts';

const total = 'Blue cup 45.00 € Total 45.00 €';
const known = `${total} Visa •••• 4242`;
const typed = { page: total, inForm: true, inputType: 'submit', formHasPayment: true };

// In Secure mode, where nobody may spend money.
test.each<[name: string, facts: Partial<StepFacts>, goesOn: boolean]>([
  ['Continue', { page: total }, true],
  ['Continue', typed, true],
  ['Weiter zur Übersicht', typed, true],
  ['Continue', { page: `Address › Payment › Review ${known}` }, true],
  // The shop could charge what it knows, and a button may say more than where it leads.
  ['Continue', { page: known }, false],
  ['Continue', { page: `${known} 12 reviews` }, false],
  ['Continue and start membership', typed, false],
  ['Continue', { ...typed, shown: 'Get it now' }, false],
  ['Accept', typed, false],
  ['Place order', typed, false],
])('"%s" with %j goes on unpaid: %s', (name, facts, goesOn) => {
  expect(goesOnUnpaid({ action: 'click', role: 'button', name, ...facts })).toBe(goesOn);
});
