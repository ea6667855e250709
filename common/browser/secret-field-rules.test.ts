import { expect, test } from 'vitest';
import { secretFieldRules } from './secret-field-rules.ts';

test.each([
  ['js.stripe.com', true],
  ['paypal.com', true],
  ['checkoutshopper-live.example.com', true],
  ['notstripe.com', false],
  ['stripe.com.example.org', false],
])('"%s" takes card payments: %s', (host, takes) => {
  expect(new RegExp(secretFieldRules.paymentHosts).test(host)).toBe(takes);
});
