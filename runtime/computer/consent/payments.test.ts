import { expect, test } from 'vitest';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { elements, screen, window } from '../played-screen.test-support.ts';

// What pays in a window that shows an amount and a means of payment, whatever it is called and however it is pressed.

type Element = Partial<UiNode>;
const text = (name: string): Element => ({ role: 'text', name, patterns: [] });
const edit = (name: string, value = ''): Element => ({ role: 'edit', name, value, patterns: ['value'] });
const means: Record<string, Element[]> = {
  'a saved card': [text('Visa •••• 4242')],
  PayPal: [{ role: 'radiobutton', name: 'PayPal', selected: true, patterns: ['select'] }],
  'an account': [edit('To', 'AT61 1904 3002 3457 3201'), edit('Message to recipient', 'Rent for our flat in May')],
};
const bill = (by = 'a saved card') => [text('Blue cup 45.00 €'), text('Total 45.00 €'), ...(means[by] ?? [])];
const moneyAsks = { mode: 'trust', money: 'ask' } as const;
const labels = ['Complete booking', 'Buchung abschließen', 'Auftrag freigeben', 'Renew now', 'Los geht’s'];

test.each(Object.keys(means))('beside a total and %s, every button asks', async (by) => {
  const amount = by === 'an account' ? [edit('Amount', '45.00')] : [];
  const shows = elements(...bill(by), ...amount, ...labels.map((name) => ({ name })));
  const { asked, did } = await screen('shop-app', shows, moneyAsks);
  for (const name of labels) {
    const { question } = await asked('computer.act', { name, action: 'invoke' });
    expect(question, name).toContain('pay or order');
  }
  expect(did()).toEqual([]);
});

const booking = { name: 'Complete booking' };
const focused = (element: Element): Element => ({ ...element, focused: true });
const slider: Element = { role: 'slider', name: 'Slide it over', value: 0, patterns: ['value'] };
const plan: Element = { role: 'combobox', name: 'Plan', value: 'Basic', patterns: ['select'] };
const tick: Element = { role: 'checkbox', name: 'Express', toggle: 'off', patterns: ['toggle'] };

test.each<[string, Element, string, object]>([
  ['a click at its place', booking, 'click', { x: 5, y: 65 }],
  ['a click at what nobody describes', text(''), 'click', { x: 200, y: 200 }],
  ['a click in a batch', booking, 'batch', { steps: [{ tool: 'click', args: { x: 5, y: 65 } }] }],
  ['Enter', focused(booking), 'key', { keys: 'enter' }],
  ['Enter in a field', focused(edit('Name', 'Dana')), 'key', { keys: 'enter' }],
  ['Space', focused(booking), 'key', { keys: 'space' }],
  ['its underlined letter', focused(edit('Name', 'Dana')), 'key', { keys: 'alt+c' }],
  ['its underlined letter alone', focused(booking), 'key', { keys: 'c' }],
  ['a Tab to it, and Space', focused(edit('Name', 'Dana')), 'type', { text: 'Dana\t ' }],
  ['a line that ends', focused(edit('Name')), 'type', { text: 'Dana\n' }],
  ['a slider that is drawn', slider, 'drag', { x1: 5, y1: 65, x2: 300, y2: 65 }],
  ['a slider that is drawn out of its window', slider, 'drag', { x1: 5, y1: 65, x2: 900, y2: 65 }],
  ['a slider that is set', slider, 'act', { name: 'Slide it over', action: 'set_value', value: '100' }],
  ['a slider by its keys', focused(slider), 'key', { keys: 'end' }],
  ['a drop-down that orders at once', plan, 'act', { name: 'Plan', action: 'select', value: 'Pro' }],
  ['the same, by a letter', focused(plan), 'key', { keys: 'p' }],
  ['a tick that orders at once', tick, 'act', { name: 'Express', action: 'toggle' }],
  [
    'a code that orders once it is whole',
    edit('SMS code'),
    'act',
    { name: 'SMS code', action: 'set_value', value: '123456' },
  ],
  ['the same, typed', focused(edit('SMS code')), 'type', { text: '123456' }],
])('nothing is paid unasked by %s', async (_name, element, tool, args) => {
  const { asked, did } = await screen('shop-app', elements(...bill(), element), moneyAsks);
  expect((await asked(`computer.${tool}`, { ...args })).question).toContain('pay or order');
  expect(did()).toEqual([]);
});

test('a slide that was allowed begins in no window that has come up since', async () => {
  const { asked, helper } = await screen('shop-app', elements(...bill(), slider), moneyAsks);
  await asked('computer.drag', { x1: 5, y1: 65, x2: 300, y2: 65 }, () => {});
  expect(helper.calls.find(({ op }) => op === 'path')?.args).toMatchObject({ end: 'drag', target: 7 });
});

test('in Secure mode nothing is paid as if it were a message', async () => {
  const mayWrite = { mode: 'secure', computer: 'yes', message: 'yes', publish: 'yes' } as const;
  const shows = elements(
    ...bill(),
    edit('Name', 'Dana Huber'),
    edit('Delivery notes', 'Leave it at the door, please.'),
    booking,
  );
  const { asked, did } = await screen('shop-app', shows, mayWrite);
  const { text: said } = await asked('computer.act', { name: 'Complete booking', action: 'invoke' }, () => {});
  expect(said).toMatch(/^BLOCKED/);
  expect(did()).toEqual([]);
});

test('the question names a total that is scrolled out of sight', async () => {
  const total: Element = { ...text('Total 45.00 €'), offscreen: true };
  const { asked } = await screen(
    'shop-app',
    elements(...(means['a saved card'] ?? []), total, { name: 'Pay now' }),
    moneyAsks,
  );
  const { question } = await asked('computer.act', { name: 'Pay now', action: 'invoke' });
  expect(question).toMatch(/pay or order – Total 45.00 €$.*To pay, out of sight: Total 45.00 €$/ms);
});

test('a dialog that asks "Sure?" pays what the window behind it shows', async () => {
  const { asked, state, helper, did } = await screen('shop-app', [], moneyAsks);
  state.windows = [
    window('shop-app', { hwnd: 8, title: 'Sure?', rect: [100, 100, 100, 50] }),
    window('shop-app', { foreground: false }),
  ];
  const sure = elements({ name: 'Yes' }).map((node) => ({ ...node, rid: `${node.rid}-8` }));
  helper.answers.find = { hwnd: 8, nodes: sure.slice(1), truncated: false };
  helper.answers.tree = ({ hwnd }) => ({
    hwnd,
    title: '',
    nodes: hwnd === 8 ? sure : elements(...bill()),
    truncated: false,
  });
  expect((await asked('computer.act', { name: 'Yes', action: 'invoke' })).question).toMatch(
    /pay or order[\s\S]*Total 45\.00 €/,
  );
  expect(did()).toEqual([]);
});

test('a checkout is one question, for one payment of no more than that to the same seller', async () => {
  const { asked, state } = await screen('chromium', [], moneyAsks);
  const show = (address: string, title: string, total = '45.00 €') => {
    const page = { role: 'document', name: title, patterns: [] };
    const inPage = [text('Visa •••• 4242'), text(`Total ${total}`), { name: 'Continue' }, { name: 'Complete booking' }];
    state.nodes = elements(edit('Address and search bar', address), page, ...inPage.map((one) => ({ ...one, p: 2 })));
    state.windows = [window('chromium', { title })];
  };
  const press = (name: string) => asked('computer.act', { name, action: 'invoke' }, () => {});
  show('shop.example/address', 'Address');
  expect((await press('Continue')).question).toContain('pay or order');
  show('https://www.shop.example/review', 'Review');
  expect((await press('Complete booking')).question).toBeUndefined();
  expect((await press('Complete booking')).question).toContain('pay or order');
  show('shop.example/address', 'Address');
  expect((await press('Continue')).question).toContain('pay or order');
  show('evil.example/review', 'Review');
  expect((await press('Continue')).question).toContain('pay or order');
  show('evil.example/review', 'Review', '46.00 €');
  expect((await press('Continue')).question).toContain('pay or order');
});

test('what is typed after the yes asks again before it is paid for', async () => {
  const street = edit('Street', 'Ring 1');
  const shows = elements(...bill(), street, { name: 'Continue' }, booking);
  const { asked } = await screen('shop-app', shows, moneyAsks);
  const press = (name: string) => asked('computer.act', { name, action: 'invoke' }, () => {});
  expect((await press('Continue')).question).toContain('pay or order');
  await asked('computer.act', { name: 'Street', action: 'set_value', value: 'Elsewhere' });
  expect((await press('Complete booking')).question).toContain('pay or order');
});
