import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { webSites } from '../../runtime/browser/browser.test-support.ts';
import type { FakeWebTab } from '../platform/fake/fake-web-tabs.ts';
import { playedTabs } from './played-tabs.test-support.ts';

const shop = `<title>Shop</title><h1>Basket</h1><label>Note <input id="note"></label> <input type="password" value="hunter2!">
  <button onclick="this.textContent = 'Saved ' + note.value">Save</button>
  <button onclick="this.textContent = confirm('Pay 20 €?') ? 'Paid' : 'Kept'">Order</button>
  <a href="/next">Next</a>`;

test('an agent works in a tab of the person, who comes first there', async () => {
  const { at } = await webSites((path) => (path === '/next' ? '<h1>Second page</h1>' : shop));
  const { ask, refOf, show, pointers, cast, side } = playedTabs();
  expect(await ask({ action: 'snapshot' })).toMatchObject({ ok: false, error: expect.stringContaining('no open tab') });
  const { id } = await show(at('1'));

  const [note, save, order] = [await refOf('textbox note'), await refOf('save'), await refOf('order')];
  const read = await ask({ action: 'snapshot' });
  expect(read).toMatchObject({ ok: true, tab: id, text: expect.stringContaining('heading "Basket"') });
  expect(JSON.stringify(read)).not.toContain('hunter2');
  const saved = await ask({
    action: 'act',
    steps: [
      { action: 'fill', ref: note, value: 'Ring twice' },
      { action: 'click', ref: save },
    ],
  });
  expect(saved).toMatchObject({ ok: true, done: 2, changes: expect.stringContaining('button "Saved Ring twice"') });
  expect(pointers.at(-1)).toMatchObject({ surface: `side:${id}`, action: 'click', target: { role: 'button' } });

  const asked = await ask({ action: 'act', steps: [{ action: 'click', ref: order }] });
  expect(asked).toMatchObject({ ok: true, done: 1, changes: expect.stringContaining('Dialog: confirm "Pay 20 €?"') });
  const described = await ask({ action: 'describe', steps: [{ action: 'press', key: 'Enter' }] });
  expect(described.step).toMatchObject({ target: null, dialog: { type: 'confirm', message: 'Pay 20 €?' } });
  const unseen = { action: 'press', key: 'Enter', asks: '' } as const;
  expect(await ask({ action: 'act', steps: [unseen] })).toMatchObject({ ok: false, done: 0 });
  const refused = await ask({ action: 'act', steps: [{ action: 'press', key: 'Escape' }] });
  expect(refused).toMatchObject({ ok: true, changes: expect.stringContaining('button "Kept"') });

  const press = { method: 'Input.dispatchMouseEvent', params: { type: 'mousePressed', x: 5, y: 5 } };
  const key = { method: 'Input.dispatchKeyEvent', params: { type: 'keyDown', key: 'a' } };
  // What agents enter is no text of the person's.
  expect(side.writtenAt(id)).toBe(0);
  await cast.input({ tab: id, commands: [key, press] });
  await expect.poll(() => side.writtenAt(id)).toBeGreaterThan(0);
  const busy = { ok: false, done: 0, personActive: true };
  expect(await ask({ action: 'act', steps: [{ action: 'click', ref: save }] })).toMatchObject(busy);
  expect(await ask({ action: 'open', url: at('1'), newTab: false })).toMatchObject({ ok: false, personActive: true });

  const opened = await ask({ action: 'open', url: at('2', '/next') });
  const server = { address: '127.0.0.2', port: Number(new URL(at('2')).port) };
  expect(opened).toMatchObject({ ok: true, text: expect.stringContaining('Second page'), server });
  await expect
    .poll(async () => (await ask({ action: 'tabs' })).text)
    .toMatch(/^web-1 · Shop · .*\nweb-2 · .* · opened by Mara$/);
});

test('keys go to no page that somebody else has brought into the tab since the agent looked', async () => {
  const { at } = await webSites(
    (path) =>
      `<h1>${path}</h1><form onsubmit="document.title = 'Sent'; return false"><input autofocus></form>
      ${path === '/ask' ? '<script>confirm("Stay?")</script>' : ''}`,
  );
  const { ask, show, side } = playedTabs();
  const { id, web } = await show(at('1', '/form'));
  const enter = () => ask({ action: 'act', steps: [{ action: 'press', key: 'Enter' }] });
  side.tab(id, web);
  side.personUsed(id);
  expect(await enter()).toMatchObject({ ok: false, done: 0, error: expect.stringContaining('not read this tab yet') });
  expect(await enter()).toMatchObject({ ok: true, title: 'Sent' });
  side.personUsed(id);
  await web.load(at('1', '/letter'));
  await ask({ action: 'describe', steps: [{ action: 'press', key: 'Enter' }] });
  const refused = await enter();
  expect(refused).toMatchObject({ ok: false, done: 0, text: expect.stringContaining('/letter') });
  expect(refused.error).toContain('not what I read there');
  expect(web.state.title).not.toBe('Sent');
  // By now it has read that page.
  expect(await enter()).toMatchObject({ ok: true, title: 'Sent' });

  // The runtime sends what it has to judge apart from the steps before it, and looks up what is named by its words.
  side.personUsed(id);
  await web.load(at('1', '/bill'));
  expect(await ask({ action: 'act', steps: [{ action: 'scroll' }] })).toMatchObject({ ok: false, done: 0 });
  side.personUsed(id);
  await web.load(at('1', '/order'));
  const { text = '' } = await ask({ action: 'find', query: 'textbox', forStep: true });
  const [, ref] = /\[ref=(\w+)\]/.exec(text) ?? [];
  const click = { action: 'click', ref, named: 'words' } as const;
  expect(await ask({ action: 'act', steps: [click] })).toMatchObject({ ok: false, done: 0 });
  expect(await ask({ action: 'act', steps: [click] })).toMatchObject({ ok: true, done: 1 });

  const ben = { id: '1.2', name: 'Ben' };
  await side.call({ agent: ben, action: 'open', url: at('1', '/of-ben'), tab: id, newTab: false });
  expect(await enter()).toMatchObject({ ok: false, done: 0 });

  // Many sites show another letter without loading a page.
  await ask({ action: 'eval', expression: 'history.pushState(0, "", "/next-letter")' });
  expect(await enter()).toMatchObject({ ok: true });
  await side.call({ agent: ben, action: 'eval', expression: 'history.pushState(0, "", "/last-letter")' });
  side.personUsed(id);
  expect(await enter()).toMatchObject({ ok: false, done: 0 });

  // The person goes on while it reads.
  const look = ask({ action: 'text' });
  side.personUsed(id);
  await web.load(at('1', '/contract'));
  const isRead = (await look).text?.includes('/contract') ?? false;
  expect((await enter()).ok).toBe(isRead);

  // What a page asks as it opens, the agent has just been told.
  expect(await ask({ action: 'open', url: at('1', '/ask'), tab: id, newTab: false })).toMatchObject({ ok: false });
  expect(await ask({ action: 'act', steps: [{ action: 'press', key: 'Escape' }] })).toMatchObject({ ok: true });

  // Its page was put to sleep for a while.
  for (const now of [undefined, web]) side.tab(id, now);
  side.personUsed(id);
  await web.load(at('1', '/farewell'));
  expect(await enter()).toMatchObject({ ok: false, done: 0 });
});

test('a part of an agent that goes by what that has read presses nothing that has become another thing', async () => {
  const { at } = await webSites(() => '<button onclick="document.title = this.textContent">Delete the advert</button>');
  const { side, refOf, show, ask } = playedTabs();
  const { web } = await show(at('1'));
  await ask({ action: 'snapshot' });
  const ref = await refOf('advert');
  const press = () => {
    const agent = { id: '1.1', name: 'Mara', part: 'shops' };
    return side.call({ agent, action: 'act', steps: [{ action: 'click', ref }] });
  };
  await ask({ action: 'eval', expression: `document.querySelector('button').textContent = 'Delete the invoice'` });
  expect(await press()).toMatchObject({ ok: false, done: 0, error: expect.stringContaining('Nothing was done') });
  expect(web.state.title).not.toContain('invoice');
  expect(await press()).toMatchObject({ ok: true, title: 'Delete the invoice' });
});

test('Stop ends what an agent does in a tab, though the person looks at another one by now', async () => {
  const { at } = await webSites(() => '<button onclick="this.textContent = 1 + +this.textContent">0</button>');
  const { ask, refOf, show, lookAt, side } = playedTabs();
  await show(at('1'));
  const ref = await refOf('button');
  const steps = Array.from({ length: 12 }, () => ({ action: 'click', ref }) as const);
  const acting = ask({ action: 'act', steps });
  await expect.poll(async () => (await ask({ action: 'text' })).text).toBe('1');

  lookAt((await show(at('2'))).id);
  // Another part of the agent has ended, and this one goes on.
  await side.call({ agent: { id: '1.1', name: 'Mara', part: 'shops' }, action: 'wait', wait: { cancel: true } });
  await expect
    .poll(async () => Number((await ask({ action: 'text', tab: 'web-1', stays: true })).text))
    .toBeGreaterThan(3);
  await ask({ action: 'wait', wait: { cancel: true }, web: { sites: ['127.0.0.1'] } });
  expect(await acting).toMatchObject({ ok: false, error: expect.stringContaining('Stopped.') });
  // Whoever goes on there has not chosen the tab for what they look at next.
  expect((await ask({ action: 'text', tab: 'web-1', stays: true })).tab).toBe('web-1');
  expect((await ask({ action: 'text' })).tab).toBe('web-2');
});

test('a page that hangs can be reloaded and left, by an agent and from another device', async () => {
  const hanging = '<title>Stuck</title><script>onload = () => setTimeout(() => { while (true); }, 100)</script>';
  let isFine = true;
  const { at } = await webSites((path) => (path === '/good' || isFine ? '<h1>Fine again</h1>' : hanging));
  const { ask, show, cast, side } = playedTabs();
  const { id: tab, web } = await show(at('1'));
  const hang = async () => {
    isFine = false;
    await web.load(at('1'));
    await sleep(300);
    isFine = true;
  };
  const fine = { ok: true, text: expect.stringContaining('Fine again') };

  await hang();
  expect(await ask({ action: 'act', steps: [{ action: 'reload' }] })).toMatchObject({ ok: true, done: 1 });
  expect(await ask({ action: 'snapshot', full: true })).toMatchObject(fine);
  await hang();
  expect(await ask({ action: 'open', url: at('1', '/good'), newTab: false })).toMatchObject(fine);
  await hang();
  await cast.nav({ tab, url: at('1', '/good') });
  await expect.poll(() => ask({ action: 'text', tab })).toMatchObject(fine);
  side.dispose();
}, 60_000);

test('an agent hears why a page does not load: it asks, or its server does', async () => {
  const { at } = await webSites((path) =>
    path === '/next' ? 'Next' : '<input autofocus><script>onbeforeunload = (event) => event.preventDefault()</script>',
  );
  const { ask, show, side } = playedTabs();
  const { id, web } = await show(at('1'));
  // As browsers have it, a page that nobody has used asks nothing.
  expect(await side.holdsUnsent(id)).toBe(false);
  await ask({ action: 'act', steps: [{ action: 'press', key: 'a' }] });
  expect(await side.holdsUnsent(id)).toBe(true);
  const left = await ask({ action: 'open', url: at('1', '/next'), newTab: false });
  expect(left).toMatchObject({ ok: false, error: expect.stringContaining('beforeunload dialog') });
  await ask({ action: 'act', steps: [{ action: 'press', key: 'Enter' }] });
  await expect.poll(() => ask({ action: 'text' })).toMatchObject({ text: expect.stringContaining('Next') });

  const signIn = { site: 'router.lan', realm: '', isSecure: false, again: false };
  const stop = web.onChange(() => {
    stop();
    (web as FakeWebTab).move({ signIn });
  });
  const asked = await ask({ action: 'open', url: at('1', '/next'), newTab: false });
  expect(asked).toMatchObject({ ok: false, error: expect.stringContaining('router.lan asks for a name and password') });
  side.dispose();
});

test('a tab shows an agent no site that is closed to it, however it came there', async () => {
  const { at } = await webSites((path, { host }) => {
    const own = path === '/own' && '<meta name="tamsel-hosted" content="1">';
    return `${own || ''}<title>${host}</title><h1>Mail of ${host}</h1><a href="${at('3')}">Away</a>`;
  });
  const { ask, show, refOf, side } = playedTabs();
  const web = { sites: ['127.0.0.1'] };
  const { id, web: page } = await show(at('2'));
  for (const action of ['snapshot', 'text', 'screenshot', 'console'] as const) {
    const answer = await ask({ action, web });
    expect(answer, action).toMatchObject({ ok: false, closedSite: '127.0.0.2' });
    expect(JSON.stringify(answer), action).not.toContain('Mail');
  }
  expect((await ask({ action: 'tabs', web })).text).toBe('web-1 · (no title) · 127.0.0.2');
  expect(await ask({ action: 'text', web: { sites: ['127.0.0.2'] } })).toMatchObject({ ok: true });

  const opened = await ask({ action: 'open', url: at('4'), newTab: true, web });
  expect(opened).toMatchObject({ ok: true, text: expect.stringContaining('Mail of 127.0.0.4') });
  const sameTurn = { ...web, hosts: ['127.0.0.4'] };
  expect(await ask({ action: 'snapshot', tab: opened.tab, web: sameTurn })).toMatchObject({ ok: true });
  const ref = await refOf('away', opened.tab);
  const steps = [{ action: 'click', ref } as const];
  const held = await ask({ action: 'act', tab: opened.tab, web: sameTurn, steps });
  expect(held).toMatchObject({ ok: true, changes: expect.stringContaining('held back the move to 127.0.0.3') });

  // The page comes back from the browser's memory, and nothing is asked for.
  await page.load(at('1'));
  await ask({ action: 'snapshot', tab: id, web });
  const back = await ask({ action: 'act', tab: id, web, steps: [{ action: 'back' }] });
  expect(back).toMatchObject({ done: 1, closedSite: '127.0.0.2' });
  expect(JSON.stringify(back)).not.toContain('Mail');

  // Pages that a closed site wrote itself, such as a statement to print.
  const statement = `'<title>Account</title><h1>Mail of a bank</h1>'`;
  const written = [
    `location = URL.createObjectURL(new Blob([${statement}], { type: 'text/html' }))`,
    `document.body.innerHTML = '<a href="about:blank" target="_self">x</a>'; document.links[0].click()`,
  ];
  for (const write of written) {
    await page.load(at('2'));
    await page.devtools.call('Runtime.evaluate', { expression: write, userGesture: true });
    await expect.poll(() => page.state.url, { message: write }).not.toMatch(/^http:/);
    const answer = await ask({ action: 'snapshot', tab: id, web });
    expect(answer, write).toMatchObject({ ok: false, closedSite: '127.0.0.2' });
    expect(JSON.stringify([answer, await ask({ action: 'tabs', web })]), write).not.toMatch(/Mail|Account/);
  }

  await page.load(at('1', '/own'));
  for (const action of ['snapshot', 'describe'] as const) {
    expect((await ask({ action, tab: id, steps })).error, action).toContain('shows Tamsel itself');
  }
  const own = await ask({ action: 'open', url: at('1', '/own'), newTab: true, web });
  expect(own).toMatchObject({ ok: false, error: expect.stringContaining('shows Tamsel itself') });

  // What was open to one turn is not open to the next.
  expect(await ask({ action: 'snapshot', tab: opened.tab, web })).toMatchObject({ closedSite: '127.0.0.4' });
  side.dispose();
}, 60_000);

test('of a closed site nothing is told or touched: not its tab, not what it left in the logs, not its frame in an open page', async () => {
  const { at, hits } = await webSites((path) => {
    if (path === '/forum')
      return `<title>Forum</title> <h1>Forum</h1> <iframe width="400" height="300" src="${at('2', '/inner')}"></iframe>`;
    return `<title>Balance</title><h1>Balance 4711</h1> <input type="text" aria-label="To">
      <button style="position: fixed; inset: 50px 0 0 0" onclick="fetch('/pressed')">Transfer</button>
      <script>console.log('balance 4711'); fetch('/statement')</script>`;
  });
  const { ask, show, refOf, side } = playedTabs();
  const web = { sites: ['127.0.0.1'] };
  const { id, web: page } = await show(at('1', '/forum'));
  // From the agent's first look on, the logs are kept.
  await expect.poll(() => ask({ action: 'snapshot', tab: id })).toMatchObject({ ok: true });
  await page.load(at('2', '/account'));
  const closed = { ok: false, closedSite: '127.0.0.2' };
  expect(await ask({ action: 'open', url: at('1'), tab: id, newTab: false, web })).toMatchObject(closed);
  expect(await ask({ action: 'close', tab: id, web })).toMatchObject(closed);
  expect(page.state.url).toBe(at('2', '/account'));
  // Where it names no tab, it opens one of its own.
  expect(await ask({ action: 'open', url: at('1', '/forum'), newTab: false, web })).toMatchObject({
    ok: true,
    tab: 'web-2',
  });
  expect(page.state.url).toBe(at('2', '/account'));

  await page.load(at('1', '/forum'));
  await expect.poll(() => refOf('textbox To', id)).not.toBe('');
  const to = await refOf('textbox To', id);
  const readings = ['snapshot', 'text', 'texts', 'console', 'network', 'tabs'] as const;
  const read = async (given: object) => {
    const answers = readings.map((action) => ask({ action, tab: id, full: true, ...given }));
    return JSON.stringify(await Promise.all(answers));
  };
  expect(await read({})).toMatch(/Balance 4711.*balance 4711.*account.*statement/s);
  const told = await read({ web });
  expect(told).toContain('Forum');
  expect(told).toContain('shows 127.0.0.2, which is not open to me');
  expect(told).not.toMatch(/4711|account|statement|inner/);
  expect(await ask({ action: 'wait', tab: id, wait: { text: '4711', timeoutMs: 500 }, web })).toMatchObject({
    ok: false,
  });

  const steps = [[{ action: 'click', x: 200, y: 250 }], [{ action: 'fill', ref: to, value: 'x' }]] as const;
  for (const step of steps) {
    expect(await ask({ action: 'describe', tab: id, steps: [...step], web }), step[0].action).toMatchObject(closed);
    const answer = await ask({ action: 'act', tab: id, steps: [...step], web });
    expect(answer, step[0].action).toMatchObject({ done: 0, error: expect.stringContaining('shows 127.0.0.2') });
  }
  expect(hits).not.toContain('127.0.0.2/pressed');
  const sites = [...web.sites, '127.0.0.2'];
  expect(await ask({ action: 'act', tab: id, steps: [...steps[0]], web: { sites } })).toMatchObject({
    ok: true,
    done: 1,
  });
  await expect.poll(() => hits).toContain('127.0.0.2/pressed');
  side.dispose();
}, 60_000);
