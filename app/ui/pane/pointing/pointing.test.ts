import { expect, test } from 'vitest';
import { withLines } from './add-to-message.ts';
import { pageLabel, pinText } from './pin-text.ts';
import { pinTarget } from './pin-to-chat.ts';
import { isLargeEnough, pixelsOf, regionBetween } from './region.ts';

test('a pin says where the element is, what it says and how it looks', () => {
  const pin = {
    tab: 'web-a',
    url: 'https://anna:pw@shop.example/?code=1',
    tag: 'a',
    role: 'button',
    name: 'Pay',
    text: 'Pay now',
    selector: '#pay',
    box: { x: 1, y: 2, width: 80, height: 24 },
    at: { x: 3, y: 4 },
    edge: 'left' as const,
    styles: { color: 'red', 'font-size': '14px' },
    source: 'cart.tsx:4',
    parents: ['form', 'main'],
  };
  expect(pinText(pin)).toBe(
    [
      'Pinned on shop.example (tab web-a):',
      'a (button) named "Pay" · page text "Pay now" · #pay',
      '80×24 at 1,2 · clicked at 3,4 · on its left edge',
      'color red · font-size 14px',
      'source "cart.tsx:4"',
      'inside form › main',
    ].join('\n'),
  );
  expect([pageLabel('about:blank'), pageLabel(`https://a.example/${'x'.repeat(99)}`).length]).toEqual(['page', 89]);
});

test.each([
  ['chat:1', { open: '2', talking: ['3'] }, '1 draft'],
  ['global', { open: '2', talking: ['3', '4'] }, '3 call'],
  ['global', { open: '4', talking: ['3', '4'] }, '4 call'],
  ['global', { open: '2', realtime: '5' }, '5 realtime'],
  ['global', { open: '2' }, '2 draft'],
  ['global', { open: null }, undefined],
])('a pin from %s goes, with %j, to %s', (space, voice, wanted) => {
  const target = pinTarget(space, voice);
  expect(target && `${target.chatId} ${target.via}`).toBe(wanted);
});

test('what is added begins a line of its own', () => {
  expect(['', 'Look at ', 'Look\n'].map((typed) => withLines(typed, 'it'))).toEqual([
    'it ',
    'Look at\nit ',
    'Look\nit ',
  ]);
});

test('a region is drawn in any direction, stays within the picture, and is never empty', () => {
  const region = regionBetween({ x: 0.5, y: 1.4 }, { x: -1, y: 0.5 });
  expect(region).toEqual({ x: 0, y: 0.5, width: 0.5, height: 0.5 });
  expect([isLargeEnough(region), isLargeEnough({ ...region, width: 0.005 })]).toEqual([true, false]);
  expect(pixelsOf({ x: 1, y: 0, width: 0.01, height: 1 }, 10, 20)).toEqual({ x: 9, y: 0, width: 1, height: 20 });
});
