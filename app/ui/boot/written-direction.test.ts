import { h, options } from 'preact';
import { expect, onTestFinished, test } from 'vitest';
import { followWrittenDirection } from './written-direction.ts';

test("people's words run in their own direction, the app's in its own", () => {
  const { vnode } = options;
  onTestFinished(() => {
    options.vnode = vnode;
  });
  followWrittenDirection();
  const shown = [
    h('p', null, 'اتصل بأحمد'),
    h('b', null, 'أحمد', ' is next'),
    h('b', null, 'أحمد', ' · 3'),
    h('span', null, 'أحمد'),
  ];
  expect(shown.map(({ props }) => ('dir' in props ? props.dir : undefined))).toEqual([
    'auto',
    'ltr',
    'auto',
    undefined,
  ]);
});
