import { expect, test } from 'vitest';
import { isOpenIn } from './open-web.ts';

test.each([
  ['shop.test', true],
  ['pay.shop.test', true],
  ['search.test', true],
  ['mail.search.test', false],
  ['bank.test', false],
])('%s is open: %s', (site, isOpen) => {
  expect(isOpenIn({ sites: ['shop.test'], hosts: ['search.test'] }, site)).toBe(isOpen);
});
