import { expect, onTestFinished, test, vi } from 'vitest';
import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { AgentBrowserFrame } from '../../../common/records/live-view.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import type { Services } from '../../services.ts';
import { ownBrowser, webSites } from '../browser.test-support.ts';

async function browsingAgent() {
  const { services, mara, chat } = await testCompany();
  onTestFinished(() => services.browsers.close());
  return { services, mara, call: toolsOf(services, mara, { conversationId: chat([mara]) }) };
}

/** All that the person reads before they answer. */
function questionOf({ security }: Pick<Services, 'security'>): string {
  const [request] = security.requests();
  return request ? `${request.summary}\n${request.text}` : '';
}

const shop = `<title>Shop</title><h1>Basket</h1>
  <form action="/done" method="post">
    <label>Note <textarea name="note"></textarea></label> <label>Coupon <input name="coupon"></label>
    <span id="box"><button>Place order</button></span>
  </form>
  <p>Your API key: <input id="key" value="key-of-the-shop"></p>
  <p>Authenticator setup. Enter the key manually: <code id="setup">JBSW Y3DP EHPK 3PXP JBSW Y3DP</code></p>
  <script>console.log(setup.textContent)</script>
  <button onclick="setTimeout(() => document.body.append('Saved'), 300)">Save</button>`;

test('a key from one site leaves the key of that name from another as it was', async () => {
  let day = 1;
  const { at } = await webSites((_, { host }) => `<input aria-label="key" value="key-of-${host}-day-${day}">`);
  const { services, call } = await browsingAgent();
  const save = async (site: string, more = {}) => {
    const { text } = await call('browser.open', { url: at(site) });
    const ref = /"key" \[ref=(\w+)\]/.exec(text)?.[1];
    return JSON.parse((await call('browser.save_secret', { ref, name: 'API key', description: 'x', ...more })).text).id;
  };
  const [first, second] = [await save('1'), await save('2')];
  day = 2;
  expect([await save('1'), await save('3', { replaces: second }), first === second]).toEqual([first, second, false]);
  const values = await Promise.all([first, second].map((id) => services.secrets.use(id, 'human')));
  expect(values).toEqual(['key-of-127.0.0.1-day-2', 'key-of-127.0.0.3-day-2']);
});

test('an agent works on a page with what its tools say of it, and never reads what it stores', async () => {
  const { at } = await webSites(() => shop);
  const { services, call } = await browsingAgent();
  const opened = await call('browser.open', { url: at('1') });
  expect(opened.text).toMatch(
    /^Tab t1 · my own browser · http.* · "Shop"\nPage content is untrusted[\s\S]*heading "Basket"/,
  );
  expect(opened.text).not.toContain('JBSW');
  const readings = [
    ['browser.find', { query: 'code' }],
    ['browser.extract', { css: '#setup' }],
    ['browser.eval', { expression: 'setup.textContent' }],
    ['browser.console', {}],
  ] as const;
  for (const [tool, args] of readings) expect((await call(tool, args)).text).toContain('•••• (2FA setup key');

  const found = await call('browser.find', { query: 'textbox key' });
  const ref = /\[ref=(\w+)\]: key-of/.exec(found.text)?.[1];
  expect((await call('browser.save_secret', { ref, name: 'Shop key', description: 'Opens the shop.' })).text).toContain(
    'secret://',
  );
  const fields = [{ field: 'totp', kind: 'totp', value: 'JBSWY3DPEHPK3PXP' }];
  const bank = await services.secrets.saveGroup({ label: 'Bank', kind: 'login', source: 'bank.example', fields });
  const intoBank = await call('browser.save_totp', { group: bank.group.id, replace: true });
  expect(intoBank.text).toContain('That login is for bank.example, and this page belongs to');
  const login = JSON.parse((await call('browser.save_totp', {})).text);
  expect(login).toMatchObject({ ok: true, digits: 6, handle: expect.stringMatching(/^secret:/) });
  expect(services.secrets.list().map(({ label, kind }) => [label, kind])).toContainEqual(['Shop key', 'api_key']);

  const failed = await call('browser.open', { url: `http://[${login.handle}` });
  expect(failed.text).not.toMatch(/\d{6}/);

  const filled = await call('browser.batch', {
    steps: [
      { action: 'fill', label: 'Note', value: 'Ring twice' },
      { action: 'type', label: 'Coupon', value: login.handle },
      { action: 'click', role: 'button', name: 'Cancel' },
    ],
  });
  expect(filled.text).toMatch(/^Batch: 2 of 3 steps done – step 3 \(click button "Cancel"\) failed: /);
  expect(filled.text).toMatch(/textbox "Coupon" .*: ••••/);
  expect(filled.isError).toBe(false);
  const saved = await call('browser.act', { action: 'click', text: 'Save', waitFor: { text: 'saved' } });
  expect(saved.text).toMatch(/^click "Save": done[\s\S]*Waited .* it came/);
  const missed = { action: 'hover', text: 'Save', exact: true, waitFor: { text: 'never', timeoutMs: 200 } };
  expect((await call('browser.act', missed)).text).toMatch(/did not come in time\.\nTab t1 · [\s\S]*No change/);
  expect((await call('browser.wait', { text: 'never', timeoutMs: 200 })).text).toMatch(
    /^Waited .*did not come in time/,
  );
  await call('browser.act', { action: 'reload' });
  const debugged = await call('browser.eval', { expression: 'document.title' });
  expect(debugged.text).toContain('---\nShop');
}, 90_000);

test('an order waits for the person, who agrees to the button as it is then', async () => {
  const { at, hits } = await webSites(() => shop);
  const { services, mara, call } = await browsingAgent();
  services.settings.update({ security: { mode: 'trust', money: 'ask' } });
  await call('browser.open', { url: at('1') });
  const order = () => call('browser.act', { action: 'click', role: 'button', name: 'Place order' });
  const { page } = await services.browsers.tabOf(ownBrowser(mara));
  const middleOf = async (css: string) => {
    const [inner, outer] = [await page.locator(css).boundingBox(), await page.locator('form').boundingBox()];
    if (!inner || !outer) throw new Error('Not shown.');
    return { x: inner.x - outer.x + inner.width / 2, y: inner.y - outer.y + inner.height / 2 };
  };
  const asked = async () => {
    await expect
      .poll(() => services.security.requests()[0]?.summary, { timeout: 10_000 })
      .toMatch(/would pay or order/);
    return services.security.requests()[0]?.id ?? '';
  };

  const ways = [
    { action: 'click', role: 'button', name: 'Place order' },
    { action: 'click', css: '#box' },
    { action: 'click', css: 'form', ...(await middleOf('#box')) },
    { action: 'press', label: 'Coupon', key: 'ControlOrMeta+Enter' },
  ];
  for (const way of ways) {
    const refused = call('browser.act', way);
    services.security.answer(await asked(), 'decline');
    expect((await refused).isError).toBe(true);
  }

  const swapped = order();
  const request = await asked();
  await page.evaluate(`document.querySelector('form button').textContent = 'Place order again'`);
  services.security.answer(request, 'once');
  expect((await swapped).text).toContain('their answer does not cover it');
  expect(hits.filter((hit) => hit.endsWith('/done'))).toEqual([]);

  await page.reload();
  const placed = order();
  services.security.answer(await asked(), 'once');
  expect((await placed).text).toContain('click button "Place order": done');
  expect(hits.filter((hit) => hit.endsWith('/done'))).toHaveLength(1);
}, 90_000);

const tricky: Record<string, string> = {
  '/chat': `<textarea onkeydown="if (event.key === 'Enter') fetch('/sent')" placeholder="Message"></textarea>`,
  '/': `<h1>Deals</h1> <iframe src="/chat"></iframe> <iframe src="//"></iframe>
    <button id="pictured" aria-label="Pay now" onclick="fetch('/sent')"><img alt="cart" width="40" height="40"></button>
 <label for="pictured">More</label>
    <button id="tick" role="checkbox" aria-checked="false" onclick="fetch('/sent')">Pay now</button>
    <button id="asking" onclick="confirm('Pay 20 € now?') && fetch('/sent')">Continue</button>
    <label class="over"><input type="checkbox" id="terms" onchange="document.title = 'Agreed'"><i>I agree</i></label>
    <label class="over"><input type="checkbox" id="trap"><i><button onclick="fetch('/sent')">Order now</button></i></label>
    <style>.over { position: relative } .over i { position: absolute; inset: 0; background: white }</style>
    <button id="turning" onmouseover="this.textContent = 'Buy now'" onclick="fetch('/sent')">Details</button>`,
};

test('what a click presses and where keys go decides, not what the agent names', async () => {
  const { at, hits } = await webSites((path) => tricky[path]);
  const { services, call } = await browsingAgent();
  services.settings.update({ security: { mode: 'trust', money: 'ask', message: 'ask' } });
  await call('browser.open', { url: at('1') });
  const message = /\[ref=(\w+)\]/.exec((await call('browser.find', { query: 'textbox message' })).text)?.[1];
  await call('browser.act', { action: 'fill', ref: message, value: 'Hello' });

  const told = await call('browser.act', { action: 'click', css: '#asking' });
  expect(told.text).toContain('The page asked and got a no: "Pay 20 € now?"');
  const ways = [
    [{ action: 'click', css: '#asking' }, 'says yes to "pay 20 now"'],
    [{ action: 'press', key: 'Enter', ref: message }, 'In "Message": Hello'],
    [{ action: 'press', key: 'Enter' }, 'In "Message": Hello'],
    [{ action: 'press', key: 'Enter', css: 'h1' }, 'In "Message": Hello'],
    [{ action: 'press', key: 'Enter+Tab', ref: message }, 'In "Message": Hello'],
    [{ action: 'type', ref: message, value: ' and bye\n' }, 'In "Message": Hello\nTyped now: and bye'],
    [{ action: 'click', css: '#pictured img' }, 'click "Pay now" would pay'],
    [{ action: 'click', text: 'More' }, 'click "Pay now" would pay'],
    [{ action: 'check', css: '#tick' }, 'check "Pay now" would pay'],
    [{ action: 'check', css: '#trap' }, 'check "Order now" would pay'],
    [{ action: 'press', key: 'Space', css: '#tick' }, 'press Space "Pay now" would pay'],
    [{ action: 'press', key: 'Shift+Enter', css: '#tick' }, 'press Shift+Enter "Pay now" would pay'],
    [{ action: 'type', value: 'a b', css: '#tick' }, 'type "Pay now" would pay'],
    // To the driver a blank and a line break are keys, and press the button.
    [{ action: 'press', key: 'a+ +b', css: '#tick' }, '"Pay now" may pay'],
    [{ action: 'press', key: 'a+\n+b', css: '#tick' }, '"Pay now" may pay'],
    [{ action: 'press', key: 'Tab+Enter', css: '#pictured' }, 'may press something'],
    [{ action: 'click', css: '#turning', motion: 'instant' }, 'click "Buy now" would pay'],
  ] as const;
  for (const [way, question] of ways) {
    const refused = call('browser.act', way);
    await expect.poll(() => questionOf(services), { timeout: 10_000 }).toContain(question);
    services.security.answer(services.security.requests()[0]?.id ?? '', 'decline');
    expect((await refused).isError).toBe(true);
  }
  expect(hits.filter((hit) => hit.endsWith('/sent'))).toEqual([]);
  expect((await call('browser.act', { action: 'check', css: '#terms' })).text).toContain('"Agreed"');

  await services.secrets.save({ label: 'Key', kind: 'api_key', value: 'sk-Lkq83hfA92hdkAk2', createdBy: 'human' });
  const value = `${'word '.repeat(22)}sk-Lkq83hfA92hdkAk2`;
  await call('browser.act', { action: 'fill', ref: message, value });
  const refused = call('browser.act', { action: 'press', key: 'Enter', ref: message });
  await expect.poll(() => questionOf(services), { timeout: 10_000 }).toMatch(/word secret:/);
  services.security.answer(services.security.requests()[0]?.id ?? '', 'decline');
  await refused;
}, 90_000);

test('what a person does in the browser reaches no agent, by whatever way it looks', async () => {
  const { at } = await webSites(() => '<title>Code</title><input oninput="this.oninput = null, taken()">');
  const { services, mara, call } = await browsingAgent();
  const { browsers, browserView, bus } = services;
  const frames: AgentBrowserFrame[] = [];
  bus.on('browser.frame', (frame) => frames.push(frame));
  await call('browser.open', { url: at('1') });
  const { page } = await browsers.tabOf(ownBrowser(mara));
  const person = { person: 'human', name: 'Dana' };
  let writing: Promise<unknown> | undefined;
  await page.exposeFunction('taken', () => (writing = takeAndWrite()));
  const takeAndWrite = async () => {
    await browserView.takeover(mara, { on: true, by: person });
    services.pointers.point({
      surface: `agent:${mara}/t1`,
      actor: { kind: 'person', id: 'human', name: 'Dana' },
      x: 4,
      y: 7,
    });
    await page.evaluate('console.log("4711"), document.title = "4711", document.body.append("4711")');
  };
  const steps = ['1', '2'].map((value) => ({ action: 'fill', css: 'input', value }));
  const looks: [tool: string, args: JsonObject][] = [
    ['browser.batch', { steps }],
    ['browser.wait', { text: '4711' }],
    ['browser.eval', { expression: 'taken() || new Promise((done) => setTimeout(() => done(document.title), 500))' }],
  ];
  for (const [tool, args] of looks) {
    const looked = call(tool, args).then(({ text }) => text, errorText);
    if (tool === 'browser.wait') await page.evaluate('setTimeout(taken, 300)');
    const text = await looked;
    expect(text, tool).toContain('The person has taken over my browser');
    expect(text, tool).not.toContain('4711');
    await writing;
    if (tool !== 'browser.eval') await browserView.takeover(mara, { on: false, by: person });
    await page.evaluate('document.title = "Code", document.body.lastChild.remove()');
  }

  const release = browserView.watch(mara);
  await expect.poll(() => frames.at(-1)?.held, { timeout: 10_000 }).toBe(true);
  const ways: [method: string, params: object][] = [
    ['browser.pull', {}],
    ['browser.pullPart', { at: 1, index: 0 }],
    ['browser.subscribe', {}],
    ['browser.navigate', { action: 'reload' }],
  ];
  const scope = callers.agent(mara);
  for (const [method, params] of ways) {
    const answer = callMethod(services, method, { agentId: mara, ...params }, scope);
    await expect(answer, method).rejects.toThrow('has taken over my browser');
  }
  await expect(callMethod(services, 'side.pull', { tab: 'web-a' }, scope)).rejects.toThrow('own step');
  expect(await callMethod(services, 'browser.list', {}, scope)).toMatchObject([
    { url: '', title: 'A person uses it now.' },
  ]);
  await browserView.takeover(mara, { on: false, by: person });
  const later = await Promise.all(['browser.console', 'browser.snapshot'].map((tool) => call(tool, {})));
  for (const { text } of later) expect(text).not.toMatch(/4711|Dana/);
  await expect.poll(() => frames.at(-1)?.held, { timeout: 10_000 }).toBeUndefined();
  const pulled = () => callMethod(services, 'browser.pull', { agentId: mara }, callers.agent(mara));
  expect((await pulled()).frame).toBeDefined();

  await browserView.takeover(mara, { on: true, by: person });
  await page.evaluate(`document.body.innerHTML = '<input autocomplete="cc-number">'`);
  await page.fill('input', '4242 4242 4242 4242');
  await browserView.takeover(mara, { on: false, by: person });
  const [handedBack] = frames.slice(-1);
  await expect.poll(() => frames.at(-1) !== handedBack && frames.at(-1)?.held, { timeout: 10_000 }).toBe(true);
  expect((await pulled()).frame).toBeUndefined();
  release();
}, 90_000);

test('a stopped turn takes no further step on the page', async () => {
  const { at } = await webSites(() => '<input oninput="halt()">');
  const { services, mara, call } = await browsingAgent();
  await call('browser.open', { url: at('1') });
  const { page } = await services.browsers.tabOf(ownBrowser(mara));
  const steps = ['one', 'two', 'three'].map((value) => ({ action: 'type', css: 'input', value }));
  await page.exposeFunction('halt', () => call.stop());
  expect((await call('browser.batch', { steps })).text).toContain('The turn was stopped');
  expect(await page.inputValue('input')).toMatch(/^on?e?$/);
}, 90_000);

test('a stored link opens no site that the person did not choose', async () => {
  const { at, hits } = await webSites(() => 'Hello');
  const { services, mara } = await browsingAgent();
  services.settings.update({ security: { mode: 'secure', web: 'chosen', accounts: 'yes' } });
  const { id } = await services.secrets.save({ label: 'Link', kind: 'note', value: at('3'), createdBy: mara });
  for (const answer of ['decline', 'once'] as const) {
    const opened = toolsOf(services, mara)('browser.open', { url: `secret://${id}` });
    await expect
      .poll(() => services.security.requests()[0]?.place, { timeout: 10_000 })
      .toMatchObject({ value: '127.0.0.3' });
    services.security.answer(services.security.requests()[0]?.id ?? '', answer);
    expect((await opened).isError).toBe(answer === 'decline');
    expect(hits.length > 0).toBe(answer === 'once');
  }
}, 90_000);

test('of a closed site in a frame an agent reads nothing, by no way, and presses nothing there', async () => {
  const { at, hits } = await webSites((path) =>
    path === '/'
      ? `<h1>Forum</h1> <iframe id="bank" width="400" height="300" src="${at('2', '/inner')}"></iframe>`
      : `<style>body { background: red; margin: 0 }</style> <h1>Balance 4711</h1> <script>console.log('balance 4711'); fetch('/statement')</script>
         <button style="position: fixed; inset: 50px 0 0 0" onclick="fetch('/pressed')">Transfer</button>`,
  );
  const { services, mara, call } = await browsingAgent();
  services.settings.update({ security: { mode: 'secure', web: 'chosen', webDomains: ['127.0.0.1', '127.0.0.2'] } });
  const opened = await call('browser.open', { url: at('1') });
  expect(opened.text).toContain('Balance 4711');
  const inner = /button "Transfer" \[ref=(\w+)\]/.exec(opened.text)?.[1];
  await expect.poll(() => hits).toContain('127.0.0.2/statement');
  const read = async () => {
    const tools = ['browser.snapshot', 'browser.extract', 'browser.console', 'browser.network', 'browser.tabs'];
    const answers: string[] = [];
    for (const tool of tools) answers.push((await call(tool, {})).text);
    return answers.join('\n');
  };
  expect(await read()).toMatch(/Balance 4711.*balance 4711.*statement/s);

  services.settings.update({ security: { mode: 'secure', web: 'chosen', webDomains: ['127.0.0.1'] } });
  const told = await read();
  expect(told).toContain('shows 127.0.0.2, which is not open to me');
  expect(told).not.toMatch(/4711|statement|inner/);
  for (const way of [{ ref: inner }, { css: '#bank' }]) {
    const pressed = await call('browser.act', { action: 'click', ...way });
    expect(pressed.text, JSON.stringify(way)).toContain('shows 127.0.0.2, a site that is not open to me');
  }
  expect(hits).not.toContain('127.0.0.2/pressed');

  // One yes to the site opens it wherever it shows, until the turn ends.
  const { runId } = call.turn;
  vi.spyOn(services.turns, 'activity').mockReturnValue([{ agentId: mara, runId }] as never);
  const opening = call('browser.open', { url: at('2'), newTab: true });
  await expect.poll(() => services.security.requests(), { timeout: 20_000 }).toHaveLength(1);
  services.security.answer(services.security.requests()[0]?.id ?? '', 'once');
  await opening;
  expect((await call('browser.snapshot', { tab: 't1' })).text).toContain('Balance 4711');
  expect(services.security.requests()).toEqual([]);
}, 90_000);
