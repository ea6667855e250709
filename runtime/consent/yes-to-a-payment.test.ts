import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../common/json.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { webSites } from '../browser/browser.test-support.ts';
import { playedCompany, server } from '../connectors/played-apps.test-support.ts';

// What a yes to a payment holds for, where money is on "Ask": each errand with the questions that it costs.

const card = '<p>Visa •••• 4242</p>';
const go = (to: string) => `onclick="location.href = '${to}'"`;
const bill = (to: string) => `<p>To ${to}</p> ${card} <p>Total 45.00 €</p>`;
const pages: Record<string, string> = {
  '/salon': `<form action="/thanks"><label>Name <input name="name"></label> <label>Day <input name="day"></label> <button>Book appointment</button></form>`,
  '/offers': `<p>Power 45.00 € a month</p> <p>Green power 47.00 € a month</p> <button aria-expanded="false">Details</button> <form action="/offers"><input aria-label="Town"> <button>Search</button></form>`,
  '/ann': `${bill('Ann')} <button ${go('/ann/review')}>Continue</button> <a href="/eve">Another bill</a>`,
  '/ann/review': `${bill('Ann')} <button ${go('/paid')}>Pay</button> <a href="/eve">Another bill</a>`,
  '/eve': `${bill('Eve')} <button ${go('/paid')}>Pay</button>`,
  '/bank': `${card} <p>Total 45.00 €</p> <label>Pays <select><option>Ann</option></select></label> <button ${go('/bank/check')}>Continue</button>`,
  '/bank/check': `${card} <p>Total 45.00 €</p> <label>Pays <select><option>Ann</option><option>Eve</option></select></label> <label><input type="checkbox">Terms</label> <button ${go('/paid')}>Pay</button>`,
  '/order': `${card} <p>Blue cup 45.00 €</p> <p>Total 45.00 €</p> <button ${go('/order/address')}>Continue</button>`,
  '/order/address': `${card} <p>Blue cup 45.00 €</p> <p>Total 45.00 €</p> <form action="/code"><label>Street <input name="street"></label> <button>Place order</button></form>`,
  '/code': `${card} <p>Total 45.00 €</p> <label>SMS code <input></label> <button ${go('/paid')}>Confirm</button>`,
  '/known': `<p>Tickets 45.00 €</p> <form action="/paid"><label>Name <input name="name"></label> <button>Submit</button></form>`,
  '/thanks': 'See you.',
  '/paid': 'Thank you.',
};

type Step = [tool: string, args: JsonObject];
const open = (path: string, more: JsonObject = {}): Step => ['browser.open', { url: path, ...more }];
const click = (name: string, role = 'button'): Step => ['browser.act', { action: 'click', role, name }];
const fill = (label: string, value: string): Step => ['browser.act', { action: 'fill', label, value }];
const call = (tool: string): Step => [`app.tasks.${tool}`, { text: 'Milk' }];

const errands: [errand: string, questions: number, steps: Step[]][] = [
  ['a haircut is booked', 0, [open('/salon'), fill('Name', 'Dana'), fill('Day', 'Friday'), click('Book appointment')]],
  ['offers are compared', 0, [open('/offers'), click('Details'), fill('Town', 'Linz'), click('Search')]],
  ['a bill is paid', 1, [open('/ann'), click('Continue'), click('Pay')]],
  [
    'an order gets its address and a code',
    1,
    [
      open('/order/address'),
      fill('Street', 'Ring 1'),
      click('Place order'),
      fill('SMS code', '123456'),
      click('Confirm'),
    ],
  ],
  ['a shop knows how it is paid', 1, [open('/known'), fill('Name', 'Dana'), click('Submit')]],
  [
    'after the yes, the page of another payee is opened',
    2,
    [open('/ann'), click('Continue'), open('/eve'), click('Pay')],
  ],
  [
    'after the yes, a link leads to another payee',
    2,
    [open('/ann'), click('Continue'), click('Another bill', 'link'), click('Pay')],
  ],
  [
    'after the yes, another payee is paid in a tab that was open',
    2,
    [
      open('/eve'),
      open('/ann', { newTab: true }),
      click('Continue'),
      ['browser.tabs', { activate: 't1' }],
      ['browser.act', { action: 'reload' }],
      click('Pay'),
    ],
  ],
  [
    'after the yes, the terms are accepted',
    1,
    [
      open('/bank'),
      click('Continue'),
      ['browser.act', { action: 'check', role: 'checkbox', name: 'Terms' }],
      click('Pay'),
    ],
  ],
  [
    'after the yes, another payee is chosen',
    2,
    [
      open('/bank'),
      click('Continue'),
      ['browser.act', { action: 'select', role: 'combobox', values: ['Eve'] }],
      click('Pay'),
    ],
  ],
  [
    'after the yes, another address is typed',
    2,
    [open('/order'), click('Continue'), fill('Street', 'Elsewhere 9'), click('Place order')],
  ],
  ['an app offers what says nothing of money', 1, [call('book_flight')]],
  ['two notes go into an app that says nothing of itself', 1, [call('add_note'), call('add_note')]],
  ['the same app gets another note', 0, [call('add_note')]],
  ['an app says that it only looks, or that all stays with it', 0, [call('find'), call('sort')]],
];

test('each errand costs the questions that it should', async () => {
  const { services, mara, chat, played } = await playedCompany({ mcp: { Tasks: server } });
  onTestFinished(() => services.browsers.close());
  const offers = { book_flight: {}, add_note: {}, find: { readOnlyHint: true }, sort: { openWorldHint: false } };
  played.tools = Object.entries(offers).map(([name, annotations]) => ({
    name,
    annotations,
    inputSchema: { type: 'object' },
  }));
  await services.apps.idle();
  const { at } = await webSites((path) => pages[path.replace(/\?.*/, '')]);
  services.settings.update({ security: { mode: 'trust', money: 'ask' } });
  let asked = 0;
  const answering = setInterval(() => {
    for (const { id, tool } of services.security.requests()) {
      asked += 1;
      services.security.answer(id, tool?.startsWith(`"add_note"`) ? 'free' : 'once');
    }
  }, 20);
  onTestFinished(() => clearInterval(answering));
  const found: [string, number, string[]][] = [];
  for (const [errand, , steps] of errands) {
    asked = 0;
    const run = toolsOf(services, mara, { conversationId: chat([mara]) });
    const failed: string[] = [];
    for (const [tool, { url, ...args }] of steps) {
      const { isError, text } = await run(tool, url ? { ...args, url: at('1', String(url)) } : args);
      if (isError) failed.push(text);
    }
    found.push([errand, asked, failed]);
  }
  expect(found).toEqual(errands.map(([errand, questions]) => [errand, questions, []]));
}, 180_000);
