import { expect, onTestFinished, test } from 'vitest';
import type { PhoneNode } from '../phone-records.ts';
import { withPhoneApp } from '../phone-use.test-support.ts';

// What pays on a phone's screen that shows an amount and a means of payment, whatever it is called.

const text = (words: string) => ({ cls: 'TextView', text: words });
const field = (id: string, value = '') => ({ cls: 'EditText', id: `com.shop:id/${id}`, text: value, focused: true });
const button = (words: string) => ({ cls: 'ViewGroup', desc: words, clickable: true });
const tap = ['phone.tap', { x: 500, y: 350 }] as const;

test.each<[string, Partial<PhoneNode>, string, object]>([
  ...['Complete booking', 'Auftrag freigeben', 'Renew now', 'Los geht’s'].map(
    (name): [string, Partial<PhoneNode>, string, object] => [name, button(name), ...tap],
  ),
  ['a tick', { cls: 'CheckBox', text: 'Express', checkable: true, clickable: true }, ...tap],
  ['a slide to the side', button('Slide it over'), 'phone.swipe', { x1: 50, y1: 350, x2: 1000, y2: 350 }],
  [
    'a slide by way of another point',
    button('Slide it over'),
    'phone.swipe',
    { x1: 50, y1: 350, x2: 50, y2: 350, via: [{ x: 1000, y: 350 }] },
  ],
  ['a key on a slider', { cls: 'SeekBar', desc: 'Slide it over', focused: true }, 'phone.key', { key: 'move_end' }],
  ['Enter in a field', field('name', 'Dana'), 'phone.key', { key: 'enter' }],
  ['a code', field('sms code'), 'phone.type', { text: '123456' }],
])('beside a total and a saved card, it is asked about: %s', async (_name, element, tool, args) => {
  const { services, call, phone, acted } = await withPhoneApp({ mode: 'trust', money: 'ask' });
  const shown = [text('Blue cup 45.00 €'), text('Total 45.00 €'), text('Visa •••• 4242'), element];
  phone.elements = shown.map((one, at) => ({ bounds: [0, 100 * at, 1080, 100 * at + 100], ...one }));
  const called = call(tool, { ...args });
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [request] = services.security.requests();
  expect(request?.summary).toContain('pay or order – Total 45.00 €');
  services.security.answer(request?.id ?? '', 'decline');
  expect((await called).isError).toBe(true);
  expect(acted()).toEqual([]);
});

test('a dialog that asks "Sure?" pays what the screen behind it shows', async () => {
  const { services, call, phone, acted } = await withPhoneApp({ mode: 'trust', money: 'ask' });
  const shown = [text('Total 45.00 €'), text('Visa •••• 4242'), button('Back')];
  phone.elements = shown.map((one, at) => ({ bounds: [0, 100 * at, 1080, 100 * at + 100], ...one }));
  await call('phone.tap', { x: 500, y: 250 });
  const dialog = { cls: 'FrameLayout', pkg: phone.front, parent: -1, depth: 0, bounds: [100, 900, 980, 1300] };
  const yes = { ...button('Yes'), pkg: phone.front, parent: 0, depth: 1, bounds: [500, 1200, 980, 1300] };
  phone.answers.ui_tree = () => ({ nodes: [dialog, yes] });
  const called = call('phone.tap', { x: 700, y: 1250 });
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [request] = services.security.requests();
  services.security.answer(request?.id ?? '', 'decline');
  await called;
  expect(acted()).toEqual(['tap']);
});

test.each([
  [1, []],
  [2, [['phone.open', { package: 'com.shop' }]]],
  [2, [['phone.type', { text: 'Elsewhere' }]]],
] as const)('a bill that goes on over two screens costs %i questions, with %j between', async (questions, between) => {
  const { services, call, phone } = await withPhoneApp({ mode: 'trust', money: 'ask' });
  let asked = 0;
  const answering = setInterval(() => {
    for (const { id } of services.security.requests()) {
      asked += 1;
      services.security.answer(id, 'once');
    }
  }, 20);
  onTestFinished(() => clearInterval(answering));
  const show = (...more: Partial<PhoneNode>[]) => {
    const shown = [text('Total 45.00 €'), text('Visa •••• 4242'), ...more];
    phone.elements = shown.map((one, at) => ({ bounds: [0, 100 * at, 1080, 100 * at + 100], ...one }));
  };
  show(button('Continue'), field('street'));
  await call('phone.tap', { x: 500, y: 250 });
  for (const [tool, args] of between) await call(tool, { ...args });
  show(button('Complete booking'));
  await call('phone.tap', { x: 500, y: 250 });
  expect(asked).toBe(questions);
});
