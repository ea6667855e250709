import { expect, test } from 'vitest';
import { classifyStep, commitCapability } from './classify-step.ts';
import type { StepFacts } from './step-facts.ts';

const written = { label: 'Text', value: 'Hello', long: true } as const;
const text = { inForm: true, fields: [written] };
const social = { url: 'https://www.reddit.com/r/a' };
const button = (name: string, facts: Partial<StepFacts> = {}) => ({ action: 'click', role: 'button', name, ...facts });
const enter = (facts: Partial<StepFacts>) => ({ action: 'press', key: 'Enter', role: 'textbox', ...facts });

const cases: [StepFacts, string | undefined, reason?: string][] = [
  [button('Post'), 'publish'],
  [button('Jetzt veröffentlichen'), 'publish'],
  [button('Share'), undefined],
  [button('Share', text), 'publish'],
  [button('Reply'), undefined],
  [button('Reply', text), 'message'],
  [button('Reply', { ...text, ...social }), 'publish'],
  [button('Send code'), undefined],
  [button('Passwort senden'), undefined],
  [button('Nachricht senden'), 'message'],
  [button('Send'), 'message'],
  [button('Jetzt kaufen (2 Artikel)!'), 'money', '"jetzt kaufen" pays or orders'],
  [button('Zur Kasse'), 'money'],
  [button('Upgrade'), undefined],
  [button('Upgrade', { nearbyText: 'Pro · 9 €/Monat' }), 'money'],
  [button('Abbrechen', { formHasPayment: true }), undefined],
  [button('Continue', { asks: 'Pay 20 € now?' }), 'money', 'says yes to "pay 20 now"'],
  [button('Continue', { asks: 'Send it without a subject?' }), 'message'],
  [button('Continue', { asks: 'Discard the draft?' }), undefined],
  [button('Go on', { formHasPayment: true }), 'money'],
  [button('Buy', { role: 'link' }), undefined],
  [button('Buy for 5 €', { role: 'link' }), 'money'],
  [button('a b c d e f g h i j k l m', text), 'message'],
  [button('a b c d e f g h i j k l m', { ...text, ...social }), 'publish'],
  [button('a b c d e f g h i j k l m', { ...text, nearbyText: '5 €' }), 'money'],
  [button('Remember me', { role: 'checkbox', ...text }), undefined],
  [button('Weiter', text), undefined],
  [enter({ nearbyText: 'Search', ...text }), undefined],
  [enter({ nearbyText: 'Write a message', focusEditable: true }), 'message'],
  [enter({ nearbyText: 'Add a comment', focusEditable: true }), 'publish'],
  [enter({ focusEditable: true }), 'message', 'Enter in a multi-line field of unknown purpose'],
  [
    enter({ inForm: true, defaultSubmitName: 'Log in' }),
    undefined,
    'Enter submits the form: "log in" navigates, saves or signs in',
  ],
  [
    enter({ role: 'button', name: 'Pay now', nearbyText: 'Search' }),
    'money',
    'Enter presses it: "pay now" pays or orders',
  ],
  [enter({ role: 'button', name: 'Cancel', inForm: true, defaultSubmitName: 'Send' }), undefined],
  [{ ...enter({ focusEditable: true }), key: 'Shift+Enter' }, undefined],
  [{ ...enter({ inForm: true, defaultSubmitName: 'Send' }), key: 'Shift+Enter' }, 'message'],
  [{ ...enter({ nearbyText: 'Search' }), key: 'Tab+Enter' }, 'message'],
  [{ ...enter({ nearbyText: 'Nachricht', focusEditable: true }), key: 'Space' }, undefined],
  [
    { ...enter({ role: 'button', name: 'Pay now' }), key: 'Shift+Space' },
    'money',
    'Space presses it: "pay now" pays or orders',
  ],
  [{ ...enter({ role: '', name: 'Send' }), key: 'Space' }, 'message'],
  [{ ...enter({ role: 'document', name: 'Pay', ...text }), key: 'Space' }, undefined],
  [{ action: 'check', role: 'checkbox', name: 'Send', ...text }, undefined],
  [{ action: 'check', role: 'checkbox', name: 'Buy milk', claimsRole: true }, undefined],
  [{ action: 'check', role: 'checkbox', name: 'Pay now', claimsRole: true }, 'money'],
  [{ action: 'uncheck', role: 'checkbox', name: 'Send', inputType: 'submit', claimsRole: true }, 'message'],
  [{ ...enter({ focusEditable: true }), key: 'Control+Enter' }, 'message'],
  [{ action: 'type', role: 'textbox', nearbyText: 'Nachricht', focusEditable: true }, 'message'],
];

test.each(cases)('%j needs the right "%s"', (facts, capability, reason) => {
  const verdict = classifyStep(facts);
  expect(commitCapability(verdict, facts.url)).toBe(capability);
  if (reason) expect(verdict.reason).toBe(reason);
});

test('a harmless step that its agent calls a submit is asked for', () => {
  const verdict = classifyStep(button('Weiter'), true);
  expect(verdict).toEqual({
    kind: 'unclear',
    reason: 'the agent marks it as submit; "weiter" navigates, saves or signs in',
  });
  expect(classifyStep(button('Log in'), true).kind).toBe('none');
});
