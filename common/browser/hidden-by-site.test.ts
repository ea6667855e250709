import { expect, test } from 'vitest';
import { HiddenBySite } from './hidden-by-site.ts';

const [bank, hostile, shop] = ['https://bank.example/a', 'https://hostile.example/', 'https://shop.example/'];
const mark = '[hidden field value]';

test('a page that calls every word a secret, and thousands more, blinds its agent on no other site', () => {
  const hidden = new HiddenBySite();
  hidden.learnStored('pin1', shop);
  hidden.learn(['rosebud', 'Tr0ub4dor&3'], bank);
  hidden.learn(['Add', 'basket', 'the whole shop'], hostile);
  for (let start = 0; start < 5000; start += 100)
    hidden.learn(
      Array.from({ length: 100 }, (_, index) => `word ${start + index}`),
      hostile,
      start % 200 === 0,
    );
  const text = 'Add the whole shop to the basket: rosebud, Tr0ub4dor&3, pin1';
  expect(hidden.redact(text, shop)).toBe(`Add the whole shop to the basket: rosebud, ${mark}, ${mark}`);
  expect(hidden.redact(text, bank)).toBe(`Add the whole shop to the basket: ${mark}, ${mark}, ${mark}`);
  expect(hidden.redact('What else stands here, word 4999', hostile)).toBe(`What else stands here, ${mark}`);
});

test('a key of many lines is hidden line by line', () => {
  const hidden = new HiddenBySite();
  const lines = Array.from({ length: 50 }, (_, index) => `${index}`.padStart(64, 'k'));
  hidden.learn([lines.join('\n')], bank);
  expect(hidden.redact(`Your key: ${lines[3]} and ${lines[49]}`, bank)).toBe(`Your key: ${mark} and ${mark}`);
});
