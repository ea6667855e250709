import { expect, test } from 'vitest';
import { answerSecretKind } from './answer-secret-kind.ts';

test.each<[form: Record<string, string>, kinds: string]>([
  [{ 'Visa number': '4242 4242 4242 4242' }, 'card'],
  [{ 'The long number on the front': '3782-822463-10005' }, 'card'],
  [{ 'Account for the refund': 'DE89 3704 0044 0532 0130 00' }, 'card'],
  [{ 'Account for the refund': 'DE88 3704 0044 0532 0130 00' }, 'password'],
  [{ Number: '5555 5555 5555 4444', 'Valid until': '04/29', 'Code on the back': '123' }, 'card card card'],
  // Some issuers have no check digit, but what stands beside such a number tells.
  [{ Number: '6212 3456 7890 1234', CVC: '123' }, 'card card'],
  [{ CVV: '9876' }, 'card'],
  [{ Number: '4242424242424242', 'Shop password': 'correct horse' }, 'card password'],
  [{ 'PIN for library card': '4711' }, 'password'],
  [{ 'Library card number': '21234000012344' }, 'password'],
  [{ 'Gift card code': 'XK4P-99QT' }, 'password'],
  [{ 'SIM card PUK': '12345678' }, 'password'],
  [{ 'Serial number': '356938035643809' }, 'password'],
  [{ 'API key of the card shop': 'k-81' }, 'api_key'],
  [{ 'Discard token': 't-81' }, 'token'],
])('%j is kept as %s', (form, kinds) => {
  const answers = Object.entries(form).map(([label, value]) => ({ field: { name: '', label }, value }));
  expect(answers.map((answer) => answerSecretKind(answer, answers)).join(' ')).toBe(kinds);
});
