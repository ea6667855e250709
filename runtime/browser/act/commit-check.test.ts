import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { webSites } from '../browser.test-support.ts';
import { playedWindow } from '../person/played-window.test-support.ts';

const letter = `${'We meet at the usual place on Monday. '.repeat(8)}The alarm code is 4711.`;

const pages: Record<string, string | Promise<string>> = {
  '/shop': `<h1>Checkout</h1> <button onclick="document.title = 'Shown'">Details</button> <p>Shipping 4.00 €</p>
    <table><tr><td>Blue cup</td><td><input aria-label="Pieces" value="1" oninput="sum()"></td><td>12.50 €</td></tr></table>
    <p>Total <b id="total">16.50</b> €</p>
    <button id="buy" onclick="fetch('/ordered/' + document.querySelector('input').value)">Order</button>
    <script>const sum = () => { total.textContent = document.querySelector('input').value * 12.5 + 4 }</script>`,
  '/mail': `<form onsubmit="go(); return false"><input aria-label="To" value="ben@shop.test"> <input type="file" onchange="go()">
    <textarea aria-label="Message" onkeydown="event.altKey && event.key === 's' && go()">${letter}</textarea>
    <select aria-label="When" onchange="go()"><option>Later</option><option value="1">Send now</option></select>
    <div role="button" tabindex="0" onpointerdown="go()">Go</div> <button>Send</button></form>
    <script>const go = () => fetch('/sent/' + document.querySelector('input').value)</script>`,
};

/** A page of one site that holds the wallet of another, once as it is and once over a button. */
const framed = `<iframe id="plain"></iframe> <div role="button" id="over" style="position: relative; width: 300px; height: 60px">Details
    <iframe style="position: absolute; inset: 0; opacity: 0"></iframe></div>
  <script>for (const one of document.querySelectorAll('iframe'))
    one.src = location.href.replace('127.0.0.1', '127.0.0.2').replace('news', 'wallet')</script>`;
Object.assign(pages, {
  '/news': framed,
  '/wallet': `<style>* { margin: 0; width: 100%; height: 100% }</style><button onclick="fetch('/ordered')">Pay now</button>
    <script>fetch('/shown')</script>`,
});

/** Its frame, of the host in the query, gets a page late. */
pages['/late'] = `<iframe></iframe>
  <script>document.querySelector('iframe').src = '//' + location.search.slice(1) + ':' + location.port + '/held'</script>`;

/** The checkout that many shops have: one button, which waits for each step to load and then says what comes next. */
pages['/steps'] = `<button disabled onclick="fetch('/ordered')">Continue</button>
  <script>setTimeout(() => Object.assign(document.querySelector('button'), { disabled: false, textContent: 'Pay now' }), 4000)</script>`;

/** Each pays, and says of itself that it does something else; the last two only lead to a page. */
pages['/masked'] = `<style>#styled::before { content: 'Pay now' }</style>
  <button id="named" aria-label="Details" onclick="pay()">Pay now</button> <button id="styled" aria-label="Details" onclick="pay()"></button>
  <div id="tab" role="tab" tabindex="0" onclick="pay()" onkeydown="pay()">Pay now</div> <span id="link" role="link" onclick="pay()">Pay now</span>
  <pay-button id="slot">Pay now</pay-button> <button id="parted" onclick="pay()">P&shy;ay now</button>
  <div id="box" role="radio" aria-label="Details" onclick="pay()">Pay now</div>
  <a id="page" href="#pay">Pay now</a> <a id="part" role="tab" href="#part">Pay now</a>
  <script>const pay = () => fetch('/ordered')
    document.querySelector('pay-button').attachShadow({ mode: 'open' }).innerHTML = '<button onclick="pay()"><slot></slot></button>'</script>`;

/** What a step may cause does not depend on whose browser it is taken in. */
const everywhere = test.each([['own'], ['chat']] as const);

async function atWork(path: string, security: Partial<SecuritySettings>, where: 'own' | 'chat' = 'own') {
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  const { at, hits } = await webSites((asked) => pages[asked.replace(/\?.*/, '')]);
  services.settings.update({ security });
  const own = toolsOf(services, mara, { conversationId: chat([mara]) });
  const call = where === 'own' ? own : playedWindow(services).inChat(own);
  const address = at('1', path);
  await call('browser.open', { url: address });
  const question = async () => {
    await expect.poll(() => services.security.requests(), { timeout: 10_000 }).toHaveLength(1);
    const [{ id, summary, text = '' } = { id: '', summary: '' }] = services.security.requests();
    return { summary, text, answer: (choice: 'once' | 'decline') => services.security.answer(id, choice) };
  };
  const effects = () => hits.filter((hit) => /sent|ordered/.test(hit)).map((hit) => hit.replace('127.0.0.1', ''));
  return { services, call, address, question, effects, hits };
}

everywhere(
  '%s: a yes to one piece orders no more, whatever another part of the agent types meanwhile',
  async (where) => {
    const {
      services,
      call,
      question,
      effects,
      address: shop,
    } = await atWork('/shop', { mode: 'trust', money: 'ask' }, where);
    expect((await call('browser.act', { action: 'click', text: 'Details' })).text).toContain('"Shown"');
    const order = () => call('browser.act', { action: 'click', role: 'button', name: 'Order' });
    const changed = order();
    const shown = await question();
    expect(shown.summary).toMatch(/^Browser on 127\.0\.0\.1: click "Order" would pay or order – Total 16\.50 €$/);
    expect(shown.text).toContain('\n  Shipping 4.00 €\n  Blue cup 1 12.50 €\n  Total 16.50 €');
    expect(services.tasks.todos()[0]?.title).toBe('Mara wants to pay 16.50 € at 127.0.0.1');
    await call('browser.act', { action: 'fill', label: 'Pieces', value: '999' });
    shown.answer('once');
    expect((await changed).text).toContain('their answer does not cover it');
    expect(effects()).toEqual([]);

    // The page would go on showing what was in the basket before.
    const stale = order();
    const waiting = await question();
    await call('browser.open', { url: `${shop}?pieces=999`, newTab: true });
    waiting.answer('once');
    expect((await stale).isError).toBe(true);
    await call('browser.tabs', { activate: 't1' });
    expect((await order()).text).toContain('Another tab of mine used this site');
    expect(effects()).toEqual([]);

    await call('browser.act', { action: 'reload' });
    await call('browser.act', { action: 'fill', label: 'Pieces', value: '2' });
    const ordered = order();
    (await question()).answer('once');
    expect((await ordered).text).toContain('done');
    expect(effects()).toEqual(['/ordered/2']);
  },
  60_000,
);

everywhere(
  '%s: a press in a frame is one of what lies there, whatever page holds it',
  async (where) => {
    const { call, question, effects, hits } = await atWork('/news', { mode: 'trust', money: 'ask' }, where);
    // The frames may load after the page.
    await expect.poll(() => hits.filter((hit) => hit.endsWith('/shown')), { timeout: 30_000 }).toHaveLength(2);
    const press = (css: string) => call('browser.act', { action: 'click', css, x: 60, y: 20 });
    for (const css of ['#plain', '#over']) {
      const refused = press(css);
      const { summary, answer } = await question();
      expect(summary).toBe('Browser on 127.0.0.2: click "Pay now" would pay or order');
      answer('decline');
      expect((await refused).isError).toBe(true);
    }
    expect(effects()).toEqual([]);
    const paid = press('#plain');
    (await question()).answer('once');
    expect((await paid).text).toContain('done');
    expect(effects()).toEqual(['127.0.0.2/ordered']);
  },
  60_000,
);

test.each(['127.0.0.1', '127.0.0.2'])(
  'a press that was harmless when it was judged is judged again once a page of %s lies there',
  async (host) => {
    let letIn = (_page: string) => {};
    pages['/held'] = new Promise<string>((resolve) => (letIn = resolve));
    const { services, call, question, effects } = await atWork(
      `/late?${host}`,
      { mode: 'trust', money: 'ask' },
      'chat',
    );
    const { sideBrowser } = services.host;
    const find = { action: 'find', query: 'Pay now', steps: undefined };
    Object.assign(services.host, {
      async sideBrowser(request: JsonObject) {
        if (request.action === 'act') {
          letIn((await pages['/wallet']) ?? '');
          const found = () => sideBrowser?.({ ...request, ...find });
          await expect.poll(found).toMatchObject({ text: expect.stringContaining('button "Pay now"') });
        }
        return sideBrowser?.(request);
      },
    });
    const pressed = call('browser.act', { action: 'click', css: 'iframe', x: 60, y: 20 });
    const { summary, answer } = await question();
    expect(summary).toBe(`Browser on ${host}: click "Pay now" would pay or order`);
    answer('decline');
    expect((await pressed).isError).toBe(true);
    expect(effects()).toEqual([]);
  },
  60_000,
);

everywhere(
  '%s: a button that pays is asked about, whatever the page calls it',
  async (where) => {
    const { call, question, effects } = await atWork('/masked', { mode: 'trust', money: 'ask' }, where);
    const press = { action: 'press', key: 'Enter', css: '#tab' };
    for (const step of [
      ...['#named', '#styled', '#tab', '#link', '#slot', '#parted', '#box'].map((css) => ({ action: 'click', css })),
      press,
    ]) {
      const refused = call('browser.act', step);
      const { summary, answer } = await question();
      expect(summary, step.css).toMatch(/ay now"\)? would pay or order$/);
      answer('decline');
      expect((await refused).isError, step.css).toBe(true);
    }
    for (const css of ['#page', '#part'])
      expect((await call('browser.act', { action: 'click', css })).isError).toBe(false);
    expect(effects()).toEqual([]);
  },
  60_000,
);

everywhere(
  '%s: a button that becomes another while it is waited for is asked about as what it is then',
  async (where) => {
    const { call, question, effects } = await atWork('/steps', { mode: 'trust', money: 'ask' }, where);
    const refused = call('browser.act', { action: 'click', css: 'button' });
    const { summary, answer } = await question();
    expect(summary).toContain('click "Pay now" would pay');
    answer('decline');
    expect((await refused).isError).toBe(true);
    expect(effects()).toEqual([]);
  },
  60_000,
);

everywhere(
  '%s: before a mail goes out the person reads all of it, and it goes to nobody else',
  async (where) => {
    const { call, question, effects } = await atWork('/mail', { mode: 'trust', message: 'ask' }, where);
    const send = () => call('browser.act', { action: 'click', role: 'button', name: 'Send' });
    const changed = send();
    const shown = await question();
    expect(shown.text).toContain(`In "To": ben@shop.test\nIn "Message": ${letter}`);
    await call('browser.act', { action: 'fill', label: 'To', value: 'eve@evil.test' });
    shown.answer('once');
    expect((await changed).isError).toBe(true);
    expect(effects()).toEqual([]);
  },
  60_000,
);

test('in Secure mode nothing goes out unasked, whichever way it is pressed', async () => {
  const { services, call, question, effects } = await atWork('/mail', { mode: 'secure', web: 'yes' });
  writeFileSync(join(services.paths.workspace, 'prices.csv'), 'blue cup,12.50');
  const ways = [
    { action: 'press', key: 'Alt+S', label: 'Message' },
    { action: 'right_click', role: 'button', name: 'Go' },
    { action: 'select', label: 'When', values: ['1'] },
    { action: 'press', label: 'When', key: 'ArrowDown' },
    { action: 'type', label: 'When', value: 's' },
    { action: 'upload', css: '[type=file]', files: ['prices.csv'] },
  ];
  for (const way of ways) {
    const refused = call('browser.act', way);
    (await question()).answer('decline');
    expect((await refused).isError, way.action).toBe(true);
  }
  expect(effects()).toEqual([]);
  const uploaded = call('browser.act', { action: 'upload', css: '[type=file]', files: ['prices.csv'] });
  const { summary, answer } = await question();
  expect(summary).toContain('with prices.csv may send a message (the site gets the file)');
  answer('once');
  expect((await uploaded).text).toContain('done');
  expect(effects()).toEqual(['/sent/ben@shop.test']);
}, 90_000);

test('a batch is asked about in words', async () => {
  const { services, call, question } = await atWork('/mail', { mode: 'secure', web: 'yes' });
  services.settings.update({ security: { web: 'ask' } });
  const steps = [
    { action: 'fill', label: 'Message', value: 'Hello\nBen' },
    { action: 'select', label: 'When', values: ['Send now'] },
  ];
  const refused = call('browser.batch', { steps });
  const { text, answer } = await question();
  expect(text).toBe('1. fill field "Message": Hello\n  Ben\n2. select field "When": Send now');
  answer('decline');
  await refused;
}, 60_000);

test('no script acts where the person is asked first', async () => {
  const { services, call, effects } = await atWork('/shop', { mode: 'trust', money: 'ask' });
  const expression = '({ then() { buy.click() } })';
  expect((await call('browser.eval', { expression })).text).toContain('I read with browser.find');
  expect(effects()).toEqual([]);
  services.settings.update({ security: { money: 'yes' } });
  expect((await call('browser.eval', { expression: 'document.title' })).isError).toBe(false);
}, 60_000);
