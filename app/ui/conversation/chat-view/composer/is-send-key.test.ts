import { expect, test } from 'vitest';
import { isSendKey } from './is-send-key.ts';

const enter = { key: 'Enter', shiftKey: false, ctrlKey: false, metaKey: false };

test.each([
  [{}, true, false],
  [{ ctrlKey: true }, false, true],
  [{ metaKey: true }, false, true],
  [{ shiftKey: true }, false, false],
])('Enter with %j', (held, whenEnterSends, otherwise) => {
  expect([true, false].map((enterSends) => isSendKey({ ...enter, ...held }, enterSends))).toEqual([
    whenEnterSends,
    otherwise,
  ]);
});
