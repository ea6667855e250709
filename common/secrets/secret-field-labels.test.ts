import { expect, test } from 'vitest';
import { isSecretFieldLabel } from './secret-field-labels.ts';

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
