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
  ['Continue (and buy)', typed, false],
  ['Continue', { ...typed, shown: 'Continue (45.00 €)' }, false],
  ['Continue', { ...typed, page: `${total} By clicking Continue, you agree to the terms.` }, true],
  ['Continue', { ...typed, page: `${total} By clicking Continue, you authorise the shop to charge your card.` }, false],
  ['Weiter', { ...typed, page: `${total} Mit Klick auf „Weiter“ bestellen Sie zahlungspflichtig.` }, false],
  ['Continue', { ...typed, page: '7 days free, then 9.99 € per month' }, false],
  // The page on which it is ordered says "review" too.
  ['Continue', { page: `${known} You can review your order in the next step.` }, true],
  ['Continue', { page: `Review your order ${known}` }, false],
  ['Continue', { page: `Address › Payment › Review Review ${known}` }, false],
  ['Continue', { page: `${known} Press Continue to place your order.` }, false],
  ['Place order', typed, false],
])('"%s" with %j goes on unpaid: %s', (name, facts, goesOn) => {
  expect(goesOnUnpaid({ action: 'click', role: 'button', name, ...facts })).toBe(goesOn);
});
