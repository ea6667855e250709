import { expect, test } from 'vitest';
import { isSecretFieldLabel, isSecretFieldName } from './secret-field-labels.ts';

test.each([
  ['Card number', true],
  ['CVC', true],
  ['PIN', true],
  ['API key', true],
  ['Contraseña', true],
  ['userPasswordAgain', true],
  ['Einmalcode aus der SMS', true],
  ['Passport valid until', false],
  ['Pinboard', false],
  ['Key account manager', false],
  ['Street', false],
])('a field called "%s" is secret: %s', (label, isSecret) => {
  expect(isSecretFieldLabel(label)).toBe(isSecret);
});

test.each([
  ['billingCardNumber', true],
  ['api_key2', true],
  ['newPin2Input', true],
  ['txtSMSTan', true],
  ['customer.securityCode', true],
  ['pinterest', false],
  ['pinterestUrl', false],
  ['spinner', false],
  ['spinnerValue', false],
  ['mapPinColor', false],
  ['tangentOfX', false],
  ['cardNumberOfParcels', false],
])('a field that its maker named "%s" is secret: %s', (name, isSecret) => {
  expect(isSecretFieldName(name)).toBe(isSecret);
});
