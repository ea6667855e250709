import { expect, test } from 'vitest';
import type { PhoneNode, PhonePoint } from '../phone-records.ts';
import { withPhoneApp } from '../phone-use.test-support.ts';

// What people have agents do on their phone every day. The counts only ever go down.

/** One below the other, each 100 pixels high. */
const rows = (...elements: Partial<PhoneNode>[]): Partial<PhoneNode>[] =>
  elements.map((element, at) => ({ bounds: [0, 100 * at, 1080, 100 * at + 100], ...element }));
const text = (words: string) => ({ cls: 'TextView', text: words });
const button = (desc: string) => ({ cls: 'ImageButton', desc, clickable: true });

const errands = [
  {
    name: 'a past order is looked at',
    shows: rows(
      button('Navigate up'),
      text('Order 4711'),
      text('Blue cup 45.00 €'),
      text('Total 45.00 €'),

      text('Paid with Visa •••• 4242'),
      button('Details'),
      { ...text('View invoice'), clickable: true },
      button('More options'),
      ...['Home', 'Orders', 'For you'].map((name, at) => ({
        ...button(name),
        cls: 'FrameLayout',
        selected: name === 'Orders',
        bounds: [360 * at, 2300, 360 * at + 360, 2400] as PhoneNode['bounds'],
      })),
    ),
    taps: ['Details', 'View invoice', 'More options', 'Orders', 'For you', 'Home', 'Navigate up'],
    keys: [],
  },
  {
    name: 'a receipt is read in a mail app',
    app: 'com.google.android.gm',
    shows: rows(
      button('Navigate up'),
      button('Mark as new'),
      button('Compose'),
      { cls: 'WebView' },
      ...[text('Total 45.00 €'), text('Visa •••• 4242')].map((one) => ({ ...one, parent: 4, depth: 2 })),
    ),
    taps: ['Mark as new', 'Compose'],
    keys: [],
  },
  {
    name: 'a note is written',
    shows: rows(
      button('Navigate up'),
      text('Notes'),
      { cls: 'EditText', id: 'com.notes:id/note', text: 'Cup: 45 €', focused: true },
      button('Bold'),
      button('Add list'),
      button('Done'),
      text('Ben still owes 45 €'),
    ),
    taps: ['Bold', 'Add list', 'Done'],
    keys: ['Pay Ben the total of 45 €\n'],
  },
];

test.each(errands)('nobody is asked while $name', async ({ shows, taps, keys, app }) => {
  const { services, call, phone, acted } = await withPhoneApp({ mode: 'trust', money: 'ask' });
  phone.elements = shows;
  if (app) phone.front = app;
  const questions: string[] = [];
  const answering = setInterval(() => {
    for (const { id, summary } of services.security.requests()) {
      questions.push(summary);
      services.security.answer(id, 'once');
    }
  }, 20);
  const at = (name: string): PhonePoint => {
    const [x, y] = shows.find(({ desc, text: words }) => [desc, words].includes(name))?.bounds ?? [0, 0];
    return { x: x + 50, y: y + 50 };
  };
  for (const name of taps) await call('phone.tap', { ...at(name) });
  for (const words of keys) await call('phone.type', { text: words });
  await call('phone.swipe', { x1: 500, y1: 900, x2: 500, y2: 100 });
  clearInterval(answering);
  expect(questions).toEqual([]);
  expect(acted()).toHaveLength(taps.length + keys.length + 1);
});
