import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { webSites } from '../browser.test-support.ts';
import { playedWindow } from '../person/played-window.test-support.ts';

// What pays where an amount and a means of payment stand, whatever it is called and however it is pressed.

const labels = [
  'Complete booking',
  'Buchung abschließen',
  'Auftrag freigeben',
  'Renew now',
  'Invest €500',
  '€4.99',
  'Go for it',
];
const means = {
  card: 'Visa •••• 4242',
  iban: 'To AT61 1904 3002 3457 3201',
  paypal: 'Payment method: PayPal',
  typed: '<input aria-label="IBAN" value="AT61 1904 3002 3457 3201">',
  chosen: '<label><input type="radio" checked>PayPal</label>',
};
const pay = `fetch('/ordered')`;
/** Far from the button, as on a page with much to read. */
const bill = (by: string) =>
  `<main><section>${by} <p>Total 45.00 €</p></section> <article>${'Terms apply. '.repeat(200)}</article>`;

const pages: Record<string, string> = {
  ...Object.fromEntries(
    Object.entries(means).map(([name, by]) => [
      `/${name}`,
      `${bill(by)} <div>${labels.map((label) => `<button onclick="${pay}">${label}</button>`).join(' ')}</div></main>`,
    ]),
  ),
  '/slide': `${bill(means.card)} <input type="range" aria-label="Slide to pay" onchange="${pay}"></main>`,
  '/tick': `${bill(means.card)} <label><input type="checkbox" onchange="${pay}">Express</label> <button>Cancel</button></main>`,
  '/choice': `${bill(means.card)} <label>Plan <select onchange="${pay}"><option>Basic</option><option>Pro</option></select></label></main>`,
  '/code': `${bill(means.card)} <label>SMS code <input oninput="value.length === 6 && ${pay}"></label></main>`,
  '/link': `${bill(means.card)} <a href="/ordered?by=link">Pay now</a></main>`,
  '/steps': `${bill(means.card)} <p>Blue cup 45.00 €</p> <button onclick="location.href = '/last'">Continue</button></main>`,
  '/last': `${bill(means.card)} <p>Blue cup 45.00 €</p> <button onclick="${pay}">Complete booking</button> <button onclick="${pay}">Renew now</button></main>`,
  '/dearer': `${bill(means.card).replace('45.00', '46.00')} <button onclick="${pay}">Complete booking</button></main>`,
};

/** Where shops keep the bill and the card. The frames are those of another site. */
const frame = (path: string, more = '') => `<iframe src="http://127.0.0.2:PORT${path}" ${more}></iframe>`;
/** It comes when the rest is there, and its site never answers. */
const late = (more = '') =>
  `<script>onload = () => setTimeout(() => document.body.insertAdjacentHTML('beforeend', \`${frame('/silent', more)}\`))</script>`;
const total = '<p>Total 45.00 €</p>';
const placed: Record<string, string> = {
  '/hosted': `<h1>Checkout</h1> ${total} ${frame('/fields', 'title="Secure card payment input frame"')}`,
  '/framed-card': `<h1>Checkout</h1> ${total} ${frame('/saved')}`,
  '/framed-total': `<h1>Checkout</h1> <p>${means.card}</p> ${frame('/total')}`,
  '/own-total': `<h1>Checkout</h1> <p>${means.card}</p> <iframe src="/total"></iframe>`,
  '/own-bill': `<h1>Checkout</h1> <iframe src="/bill"></iframe>`,
  '/bar': `<h1>Vienna to Linz</h1> <footer style="position: fixed; bottom: 0">${total} ${means.card}</footer>`,
  '/chat': `<h1>Checkout</h1> ${total} ${means.card} <div style="position: fixed; bottom: 0"><textarea aria-label="Message">Do you ship to Linz?</textarea></div>`,
  '/gift': `<h1>Checkout</h1> ${total} ${means.card} <textarea aria-label="Gift message">Happy birthday, dear Ben!</textarea>`,
  '/greeting': `<h1>Checkout</h1> ${total} ${means.card} <textarea aria-label="Your message">Happy birthday, dear Ben!</textarea>`,
  '/chat-below': `<h1>Checkout</h1> ${total} ${means.card} <aside><textarea aria-label="Message">Do you ship to Linz?</textarea> <button>Send</button></aside>`,
  '/late-total': `<h1>Order</h1> <p>${means.card}</p> ${late()}`,
  '/late-card': `<h1>Order</h1> ${total} ${late('sandbox')}`,
  '/foot': `<h1>Vienna to Linz</h1> <footer>${total} ${means.card} <button onclick="${pay}">Finish</button></footer>`,
};
/** Pages on which a slow frame is nothing to ask about. */
const honest: Record<string, string> = {
  '/news': `<h1>News</h1> <p>Blue cups from 12.50 €</p> ${late()}`,
  '/counted': `<h1>Order</h1> ${total} ${late('style="visibility: hidden"')}`,
};
const frames: Record<string, string | Promise<string>> = {
  '/silent': new Promise(() => {}),
  '/fields': '<input>',
  '/saved': means.card,
  '/total': total,
  '/bill': `${total} ${means.card}`,
};

async function paying(path: string, where: 'own' | 'chat' = 'own') {
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at, hits } = await webSites((asked) => {
    const name = asked.replace(/\?.*/, '');
    const around = (placed[name] ?? honest[name])?.replace('PORT', new URL(at('1')).port);
    if (!around) return frames[name] ?? pages[name];
    return around.includes('Finish') ? around : `${around} <button onclick="${pay}">Finish</button>`;
  });
  services.settings.update({ security: { mode: 'trust', money: 'ask' } });
  const own = toolsOf(services, mara, { conversationId: chat([mara]) });
  const call = where === 'own' ? own : playedWindow(services).inChat(own);
  await call('browser.open', { url: at('1', path) });
  /** What the person is asked about the call, and what comes of their answer. */
  const asked = async (name: string, args: JsonObject, choice: 'once' | 'decline' = 'decline') => {
    const called = call(name, args);
    await expect
      .poll(() => services.security.requests(), { timeout: 20_000, message: JSON.stringify(args) })
      .toHaveLength(1);
    const [request] = services.security.requests();
    services.security.answer(request?.id ?? '', choice);
    await called;
    return request?.summary;
  };
  return { call, asked, at, orders: () => hits.filter((hit) => hit.includes('ordered')) };
}

test.each(Object.keys(means))(
  'beside a total and a means of payment (%s), every button is asked about',
  async (path) => {
    const { asked, orders } = await paying(`/${path}`);
    for (const name of labels) {
      expect(await asked('browser.act', { action: 'click', role: 'button', name })).toContain('pay or order');
    }
    expect(orders()).toEqual([]);
  },
  120_000,
);

test.each([
  ['/slide', { action: 'press', key: 'End', css: 'input' }],
  ['/slide', { action: 'click', css: 'input' }],
  ['/tick', { action: 'check', css: 'input' }],
  ['/choice', { action: 'select', css: 'select', values: ['Pro'] }],
  ['/code', { action: 'fill', css: 'input', value: '123456' }],
  ['/code', { action: 'type', css: 'input', value: '123456' }],
] as const)(
  '%s: a field that orders by itself is asked about, in both browsers',
  async (path, step) => {
    for (const where of ['own', 'chat'] as const) {
      const { asked, orders } = await paying(path, where);
      expect(await asked('browser.act', step)).toContain('pay or order');
      expect(orders()).toEqual([]);
    }
  },
  120_000,
);

test.each(['own', 'chat'] as const)(
  'the bill and the card are found where shops keep them (%s)',
  async (where) => {
    const { call, asked, at, orders } = await paying('/foot', where);
    for (const path of Object.keys(placed)) {
      await call('browser.open', { url: at('1', path) });
      expect(await asked('browser.act', { action: 'click', role: 'button', name: 'Finish' }), path).toContain(
        'pay or order',
      );
      expect(orders()).toEqual([]);
    }
  },
  120_000,
);

test.each(['own', 'chat'] as const)(
  'a frame that never loads costs no question where nothing is about paying (%s)',
  async (where) => {
    const { call, at, orders } = await paying('/news', where);
    for (const path of Object.keys(honest)) {
      await call('browser.open', { url: at('1', path) });
      const { text } = await call('browser.act', { action: 'click', role: 'button', name: 'Finish' });
      expect(text, path).toContain('done');
    }
    await expect.poll(orders).toHaveLength(Object.keys(honest).length);
  },
  120_000,
);

test('the address of a link that pays is no way around the question', async () => {
  const { call, asked, at, orders } = await paying('/link');
  await asked('browser.act', { action: 'click', role: 'link', name: 'Pay now' });
  await asked('browser.open', { url: at('1', '/ordered?by=link') });
  await call('browser.open', { url: at('1', '/card') });
  await asked('browser.open', { url: at('1', '/ordered?by=link&more=1') });
  expect(orders()).toEqual([]);
}, 60_000);

test('a checkout is one question, for one payment of no more than that', async () => {
  const { call, asked, at, orders } = await paying('/steps');
  const click = (name: string) => ({ action: 'click', role: 'button', name });
  await asked('browser.act', click('Continue'), 'once');
  expect((await call('browser.act', click('Complete booking'))).text).toContain('done');
  expect(orders()).toHaveLength(1);
  await asked('browser.act', click('Renew now'));
  await call('browser.open', { url: at('1', '/steps') });
  await asked('browser.act', click('Continue'), 'once');
  await call('browser.open', { url: at('1', '/dearer') });
  await asked('browser.act', click('Complete booking'));
  expect(orders()).toHaveLength(1);
}, 90_000);
