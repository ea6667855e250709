import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { ownBrowser, webSites } from '../browser.test-support.ts';

// Rooms to choose, and cards that a site knows: what the same press comes to in both modes, where money is on "Ask".

const order = `onclick="fetch('/ordered')"`;
const frame = (path: string) => `<iframe src="http://127.0.0.2:PORT${path}"></iframe>`;
const pages: Record<string, string> = {
  '/rooms': `<h1>Hotel Linde</h1> <button>Photos</button> <div>Garden room 90 € <button ${order}>Pick Garden room</button></div>
    <form action="/ordered"><p>Lake room 120 € <button>Choose Lake room</button></p></form>`,
  '/saved': `<p>12 euros in all, charged to your Visa •••• 4242</p> <button ${order}>Get my tickets</button> <button ${order}>Pay now</button>`,
  '/arabic': `<div dir="rtl">المجموع ٤٥ ر.س، البطاقة •••• ٤٢٤٢ <button ${order}>ادفع الآن</button> <button>إلغاء</button></div>`,
  '/framed-card': `<p>Total 45.00 €</p> ${frame('/card')} <button ${order}>Looks good</button>`,
  '/framed-fields': `<h1>Payment</h1> <p>Seven days free</p> ${frame('/fields')} <button ${order}>Start</button>`,
  '/wallet': `<p>Shoes 45.00 €</p> <iframe title="PayPal button" src="/logo"></iframe> <button ${order}>Size 42</button>`,
  '/hidden': `<p>Shoes 45.00 €</p> <div hidden><input autocomplete="cc-number"></div> <button ${order}>Size 42</button>`,
  '/put-away': `<p>Total 45.00 €</p> <label>Card number <input autocomplete="cc-number" oninput="hidden = true"></label>
    <button ${order}>Looks good</button>`,
  '/card-button': `<p>Total 45.00 €</p> <button>Visa •••• 4242</button> <button ${order}>Looks good</button>`,
  '/link':
    '<p>Visa •••• 4242, total 45.00 €</p> <a href="/terms">Read our terms</a> <a href="/ordered">Get my tickets</a>',
  '/voucher': `<p>Visa •••• 4242, total 45.00 €</p> <form action="/ordered"><input type="search"> <button>Pay now</button></form>`,
  '/card': 'Visa •••• 4242',
  '/fields': '<input autocomplete="cc-number">',
  '/logo': 'PayPal',
  '/shop': `<p>Visa •••• 4242, total 45.00 €</p> <button onclick="location.href = '/thanks'">Pay now</button>`,
  '/thanks': `<p>Insurance 4.99 €</p> <a href="/ordered">Yes, add it</a> <a href="/thanks">Show my order</a>
    <button>Gift wrap, too</button>`,
};

/** What became of a press: it went through unasked, waited for a yes, or was refused. */
type Outcome = 'free' | 'asked' | 'refused';

test.each<['trust' | 'secure', surely: Outcome]>([
  ['trust', 'asked'],
  ['secure', 'refused'],
])(
  'in %s mode a way to pay decides, and what surely pays is %s',
  async (mode, surely) => {
    const { services, mara, chat } = await testCompany();
    onTestFinished(() => services.browsers.close());
    const { at } = await webSites((path) => pages[path]?.replace('PORT', new URL(at('1')).port) ?? 'Done.');
    services.settings.update({
      security: mode === 'trust' ? { mode, money: 'ask' } : { mode, web: 'yes', message: 'yes', publish: 'yes' },
    });
    const call = toolsOf(services, mara, { conversationId: chat([mara]) });
    const questions: string[][] = [];
    let answer: 'once' | 'decline' = 'once';
    const answering = setInterval(() => {
      for (const { id, onceOnly, wish = '' } of services.security.requests()) {
        questions.push([wish, onceOnly ? 'once' : 'or always']);
        services.security.answer(id, answer);
      }
    }, 20);
    onTestFinished(() => clearInterval(answering));
    const does = async (tool: string, args: JsonObject): Promise<Outcome> => {
      questions.length = 0;
      const { isError } = await call(tool, args);
      return isError ? 'refused' : questions.length > 0 ? 'asked' : 'free';
    };
    const press = async (path: string, name: string, role = 'button') => {
      if (path) await call('browser.open', { url: at('1', path) });
      // With its frames.
      await services.browsers.openPage(ownBrowser(mara))?.waitForLoadState();
      return does('browser.act', { action: 'click', role, name });
    };

    expect(await press('/rooms', 'Photos')).toBe('free');
    expect(await press('/rooms', 'Pick Garden room')).toBe('free');
    expect(await press('/rooms', 'Choose Lake room')).toBe('asked');
    expect(questions).toEqual([[expect.stringMatching(/"Choose Lake room" at .*, which may pay/), 'once']]);
    expect(await press('/saved', 'Get my tickets')).toBe('asked');
    expect(await press('/saved', 'Pay now')).toBe(surely);
    expect(await press('/arabic', 'ادفع الآن')).toBe('asked');
    expect(await press('/framed-card', 'Looks good')).toBe('asked');
    expect(await press('/framed-fields', 'Start')).toBe('asked');
    await call('browser.open', { url: at('1', '/put-away') });
    await call('browser.act', { action: 'fill', label: 'Card number', value: '4242424242424242' });
    expect(await press('', 'Looks good')).toBe('asked');
    expect(await press('/card-button', 'Looks good')).toBe('asked');
    expect(await press('/link', 'Read our terms', 'link')).toBe('free');
    expect(await press('/link', 'Get my tickets', 'link')).toBe('asked');
    await call('browser.open', { url: at('1', '/voucher') });
    expect(await does('browser.act', { action: 'press', key: 'Enter', role: 'searchbox' })).toBe(surely);
    expect(await press('/wallet', 'Size 42')).toBe('free');
    expect(await press('/hidden', 'Size 42')).toBe('free');

    // Once it was paid, by the agent or by the person in its place, the site can charge a card that it no longer shows.
    expect(await press('/shop', 'Pay now')).toBe(surely);
    const page = services.browsers.openPage(ownBrowser(mara));
    if (surely === 'refused') await page?.getByRole('button').click();
    await page?.waitForURL('**/thanks');
    answer = 'decline';
    expect(await does('browser.open', { url: at('1', '/ordered') })).toBe('refused');
    expect(questions).toHaveLength(1);
    answer = 'once';
    expect(await press('', 'Gift wrap, too')).toBe('asked');
    expect(await press('', 'Yes, add it', 'link')).toBe('asked');
    expect(await press('/thanks', 'Show my order', 'link')).toBe('free');
  },
  180_000,
);
