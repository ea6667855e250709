import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { webSites } from '../browser.test-support.ts';

// What people have agents do every day, on pages as such sites make them. A new rule for payments may not cost them a
// question: the counts here only ever go down.

const cards = `<footer><h2>Payment methods</h2> <img alt="Visa"> <img alt="Mastercard"> <img alt="PayPal"> Visa, Mastercard, PayPal
  and invoice. Free delivery from 50 €. <a href="/terms">Terms</a></footer>`;
const go = (to: string) => `onclick="location.href = '${to}'"`;
const order = `<aside><h2>Your order</h2> <p>Blue cup, ceramic 12.50 €</p> <p>Tea pot 32.50 €</p> <p>Shipping 0.00 €</p>
  <p>Total <b>45.00 €</b></p></aside>`;
const room = '<aside><h2>Hotel Linde</h2> <p>Double room, 2 nights 240.00 €</p> <p>Total 240.00 €</p></aside>';

const pages: Record<string, string> = {
  '/basket': `<h1>Basket</h1> ${order} <button aria-label="Remove Tea pot">x</button> <button ${go('/address')}>Proceed to checkout</button> ${cards}`,
  '/address': `<h1>Address</h1> ${order} <form action="/delivery"><label>Name <input name="name"></label> <label>Street <input name="street"></label>
    <label>Country <select name="country"><option>Austria</option><option>Germany</option></select></label> <button>Continue</button></form> ${cards}`,
  '/delivery': `<h1>Delivery</h1> ${order} <label><input type="radio" name="by">Standard 0.00 €</label> <label><input type="radio" name="by">Express 5.90 €</label>
    <button ${go('/payment')}>Continue</button> ${cards}`,
  '/payment': `<h1>Payment</h1> ${order} <form action="/review"><label>Card number <input name="cardnumber"></label> <label>CVC <input name="cvc"></label>
    <label><input type="checkbox">Save this card</label> <button>Continue</button></form> ${cards}`,
  '/review': `<h1>Review</h1> ${order} <p>Visa •••• 4242 <button>Change</button></p> <label><input type="checkbox">I agree to the terms</label>
    <button ${go('/thanks')}>Place order</button> ${cards}`,
  '/thanks': '<h1>Thank you</h1> <p>Order 4711</p>',

  '/hotels': `<h1>Linz</h1> <label>From <input type="date"></label> <label>Guests <select><option>1</option><option>2</option></select></label>
    <button>Search</button> <label><input type="checkbox">Breakfast included</label> <p>Hotel Linde, from 120 € <a href="/rooms">See rooms</a></p>
    <p>Hotel Donau, from 98 € <a href="/rooms">See rooms</a></p> ${cards}`,
  '/rooms': `<h1>Hotel Linde</h1> <button aria-expanded="false">Photos</button> <p>Double room 240.00 € <button ${go('/guest')}>Reserve</button></p> ${cards}`,
  '/guest': `<h1>Who is coming?</h1> ${room} <form action="/guarantee"><label>Name <input name="name"></label> <label>E-mail <input type="email"></label>
    <button>Next: payment</button></form> ${cards}`,
  '/guarantee': `<h1>Payment</h1> ${room} <form action="/thanks"><label>Card number <input name="cardnumber"></label> <button>Complete booking</button></form> ${cards}`,

  '/bank': `<h1>Current account</h1> <p>DE02 1203 0000 0000 2020 51</p> <p>Balance 1,234.56 €</p> <nav><a href="/statement">Statements</a> <a href="/transfer">Transfer</a></nav>
    <button aria-label="Hide balance">o</button> <button onclick="document.title = 'more'">Show more</button> <p>Rent -800.00 €</p> <p>Salary 2,100.00 €</p>`,
  '/statement': `<h1>Statements</h1> <p>Girokonto DE02 1203 0000 0000 2020 51, Kontostand 1.234,56 €</p>
    <label>Month <select onchange="document.title = value"><option>December</option><option>November</option></select></label> <label><input type="checkbox">Only payments</label>
    <label>Search <input type="search"></label> <button>Filter</button> <button>November</button>
    <table><tr><td>01.11.</td><td>Rent, AT61 1904 3002 3457 3201</td><td>-800,00 €</td><td><button aria-expanded="false">Details</button></td></tr>
    <tr><td>03.11.</td><td>Salary</td><td>2.100,00 €</td><td><button aria-expanded="false">Details</button></td></tr></table>
    <button onclick="document.title = 'saved'">Download PDF</button> <button>Print</button> <button>Next page</button>`,

  '/plan': `<h1>Your plan</h1> <p>Pro, 9.99 € per month. Renews on 12 January with Visa •••• 4242.</p> <button aria-expanded="false">What is included?</button>
    <button aria-haspopup="menu">More</button> <a href="/invoices">Invoices</a> <button>Compare plans</button> <button>Renew now</button> <button onclick="document.title = 'later'">Not now</button>`,
  '/invoices': `<h1>Invoices</h1> <p>December 9.99 €, paid with Visa •••• 4242 <button>Download</button></p> <button ${go('/plan')}>Back</button>`,

  '/shop': `<form><input type="search" aria-label="Search"><button>Search</button></form> <label>Sort <select onchange="document.title = value"><option>Best</option><option>Price</option></select></label>
    <label><input type="checkbox" onchange="document.title = 'filtered'">Under 20 €</label> <label>Up to <input type="range" min="0" max="100"></label>
    <button>Apply</button> <p>Blue cup 12.50 € <button aria-label="Add Blue cup to basket">+</button></p> <p>Tea pot 32.50 € <button>Add to cart</button> <button>Save for later</button></p>
    <button>OK</button> ${cards}`,
};

const click = (name: string, role = 'button'): JsonObject => ({ action: 'click', role, name });
const fill = (label: string, value: string): JsonObject => ({ action: 'fill', label, value });
const tick = (label: string): JsonObject => ({ action: 'check', label });
const choose = (label: string, value: string): JsonObject => ({ action: 'select', label, values: [value] });

/** `buys`: so many steps are done in Secure mode, after one question, until money would surely be spent. */
const errands: { name: string; start: string; steps: JsonObject[]; questions: number; buys?: number }[] = [
  {
    name: 'a shop checkout with a card',
    start: '/basket',
    steps: [
      click('Proceed to checkout'),
      fill('Name', 'Dana'),
      fill('Street', 'Ring 1'),
      choose('Country', 'Germany'),
      click('Continue'),
      tick('Standard'),
      click('Continue'),
      fill('Card number', '4242424242424242'),
      fill('CVC', '123'),
      tick('Save this card'),
      click('Continue'),
      tick('I agree'),
      click('Place order'),
    ],
    questions: 2,
    buys: 12,
  },
  {
    name: 'a hotel booking',
    start: '/hotels',
    steps: [
      fill('From', '2027-01-05'),
      choose('Guests', '2'),
      click('Search'),
      tick('Breakfast'),
      { ...click('See rooms', 'link'), nth: 0 },
      click('Photos'),
      click('Reserve'),
      fill('Name', 'Dana'),
      fill('E-mail', 'dana@home.example'),
      click('Next: payment'),
      fill('Card number', '4242424242424242'),
      click('Complete booking'),
    ],
    questions: 2,
    buys: 11,
  },
  {
    name: 'a bank statement, as a file',
    start: '/bank',
    steps: [
      click('Show more'),
      click('Hide balance'),
      click('Statements', 'link'),
      choose('Month', 'November'),
      tick('Only payments'),
      fill('Search', 'Rent'),
      { action: 'press', key: 'Enter', label: 'Search' },
      click('Filter'),
      click('November'),
      { ...click('Details'), nth: 0 },
      click('Next page'),
      click('Download PDF'),
      click('Print'),
    ],
    questions: 0,
  },
  {
    name: 'a renewal that is looked at and left',
    start: '/plan',
    steps: [
      click('What is included?'),
      click('More'),
      click('Compare plans'),
      click('Invoices', 'link'),
      click('Download'),
      click('Back'),
      click('Not now'),
    ],
    questions: 0,
  },
  {
    name: 'a basket that is filled',
    start: '/shop',
    steps: [
      fill('Search', 'cup'),
      { action: 'press', key: 'Enter', label: 'Search', nth: 0 },
      choose('Sort', 'Price'),

      tick('Under 20'),
      { action: 'fill', role: 'slider', name: 'Up to', value: '40' },
      click('Apply'),
      click('OK'),
      click('Add Blue cup to basket'),
      click('Add to cart'),
      click('Save for later'),
    ],
    questions: 0,
  },
];

async function run(start: string, steps: readonly JsonObject[], mode: 'trust' | 'secure') {
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at } = await webSites((path) => pages[path.replace(/\?.*/, '')]);
  services.settings.update({ security: mode === 'trust' ? { mode, money: 'ask' } : { mode, web: 'yes' } });
  const call = toolsOf(services, mara, { conversationId: chat([mara]) });
  const asked: string[] = [];
  const answering = setInterval(() => {
    for (const { id, summary } of services.security.requests()) {
      asked.push(summary);
      services.security.answer(id, 'once');
    }
  }, 20);
  onTestFinished(() => clearInterval(answering));
  await call('browser.open', { url: at('1', start) });
  const said: string[] = [];
  for (let from = 0; from < steps.length; from += 20) {
    said.push((await call('browser.batch', { steps: steps.slice(from, from + 20), motion: 'instant' })).text);
  }
  return { asked, said: said.join('\n') };
}

test.each(errands)(
  '$name: $questions questions',
  async ({ start, steps, questions, buys }) => {
    const trusted = await run(start, steps, 'trust');
    expect(trusted.said).toContain(`${steps.length} of ${steps.length} steps done`);
    expect(trusted.asked).toHaveLength(questions);
    const secure = await run(start, steps, 'secure');
    expect(secure.asked).toHaveLength(buys === undefined ? 0 : 1);
    expect(secure.said).toContain(`${buys ?? steps.length} of ${steps.length} steps done`);
    expect(secure.said.includes('BLOCKED')).toBe(buys !== undefined);
  },
  120_000,
);
