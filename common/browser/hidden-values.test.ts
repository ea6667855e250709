import { expect, test } from 'vitest';
import { HiddenValues } from './hidden-values.ts';

test('a log that tells of each letter gives no part of a password away, and other words stay', () => {
  const hidden = new HiddenValues();
  const type = (...states: string[]) => {
    for (const state of states) hidden.learn([state], true);
  };
  type('hun', 'hunt', 'hunte', 'hunter', 'hunter2', 'hunter', 'hunter3');
  const log = 'typed hun typed hunte typed hunter2 typed hunter3, hunting in the hundreds';
  const mark = '[hidden field value]';
  expect(hidden.redactLog(log)).toBe(
    `typed ${mark} typed ${mark} typed ${mark} typed ${mark}, hunting in the hundreds`,
  );
});

test('typing on from a known value does not make it known no more, nor does much typing hide everything', () => {
  const hidden = new HiddenValues();
  hidden.learn(['rosebud']);
  for (let field = 0; field < 30; field++) {
    const value = `rosebud-${field}-of-many`;
    for (let length = 3; length <= value.length; length++) hidden.learn([value.slice(0, length)], true);
    hidden.learn([value]);
  }
  expect(hidden.redact('a rosebud in bloom')).toBe('a [hidden field value] in bloom');
});

test('a value is known as a page shows it', () => {
  const hidden = new HiddenValues();
  hidden.learn(['my  Horse', 'Max']);
  const mark = '[hidden field value]';
  expect(hidden.redactWords('Hello Max, not Maximum: my Horse, MY  HORSE')).toBe(
    `Hello ${mark}, not Maximum: ${mark}, ${mark}`,
  );
});

test('a value is known in the address that a browser makes of it, and so is its beginning', () => {
  const hidden = new HiddenValues();
  hidden.learn(['my horse/9|é'], true);
  for (const start of ['https://shop.example/?q=', 'https://shop.example/of/']) {
    const { href } = new URL(`${start}my horse/9|é`);
    expect(hidden.redact(href)).toBe(`${start}[hidden field value]`);
    expect(hidden.redactLog(new URL(`${start}my hor`).href)).toBe(`${start}[hidden field value]`);
  }
});
