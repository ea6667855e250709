import { readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { errorText } from '../../common/errors.ts';
import { processAlive } from '../../machine/processes/process-alive.ts';
import { Yes } from '../security/gate/yes.ts';
import { agentBrowsers, ownBrowser, webSites } from './browser.test-support.ts';
import type { TakeoverEnd } from './takeover/browser-takeovers.ts';

const agent = ownBrowser('1.1.5');

const signUp = `<title>Sign up</title><h1>Sign up</h1>
  <form action="/done" method="post">
    <label>Name <input name="who"></label> <label>Password <input type="password" name="key"></label>
    <button>Go</button>
  </form>
  <script>document.forms[0].addEventListener('input', ({ target }) => console.log('typed ' + target.value))</script>`;

test('an agent fills in a form, reads what came of it, and never sees the password', async () => {
  const { at, hits } = await webSites((path, { body }) =>
    path === '/done' ? `<title>Done</title><p>${body}` : signUp,
  );
  const { manager } = agentBrowsers();
  const first = await manager.open(agent, { url: at('1') });
  expect(first).toMatchObject({ tab: 't1', title: 'Sign up' });
  const ref = /textbox "Name" \[ref=(\w+)\]/.exec(first.snapshot)?.[1];

  const secret = async (id: string, host: string) => `${id}-of-${host}`;
  const filled = await manager.batch(agent, {
    steps: [
      { action: 'type', target: { ref }, value: 'Ada' },
      { action: 'fill', target: { label: 'Password' }, secretId: 'key' },
      { action: 'click', target: { text: 'Nowhere' } },
      { action: 'reload' },
    ],
    secret,
    motion: 'instant',
  });
  expect(filled).toMatchObject({ done: 2, total: 4, failure: expect.stringContaining('"Nowhere"') });
  expect(filled.changes.text).toContain('textbox "Name" [ref=');
  expect(filled.snapshot).toMatch(/"Password".*: •••• \(password field\)/);

  const { session, page } = await manager.tabOf(agent);
  const lines = session.logs.get(page)?.consoleLines(session.viewOf(page));
  expect(lines?.join('\n')).toMatch(/typed Ada[\s\S]*typed \[hidden field value\]/);
  const sent = await manager.batch(agent, { steps: [{ action: 'click', target: { role: 'button', name: 'Go' } }] });
  expect(sent).toMatchObject({ title: 'Done', urlChanged: true, points: [{ step: 0, tab: 't1' }] });
  expect(sent.changes.text).toMatch(/^New page \(was .*who=Ada&key=\[hidden field value\]$/s);
  const again = await manager.batch(agent, { steps: [{ action: 'reload' }] });
  expect(again.failure).toContain('would send the form again');
  expect(hits.filter((hit) => hit.endsWith('/done'))).toHaveLength(1);
  expect((await manager.extract(agent)).text).toBe('who=Ada&key=[hidden field value]');
}, 60_000);

test('an agent that changes a letter on a page reads its lines', async () => {
  const letter = 'Dear Ben: "hello"\n\nAnna';
  const { at } = await webSites(
    () => `<label>Letter <textarea>${letter}</textarea></label> <textarea>one line</textarea>`,
  );
  const { manager } = agentBrowsers();
  const { snapshot } = await manager.open(agent, { url: at('1') });
  expect(snapshot).toContain(`]: ${JSON.stringify(letter)}\n`);
  expect(snapshot).toMatch(/\]: one line$/m);
}, 60_000);

const office = `<title>Office</title><h1>Office</h1>
  <button onclick="fetch('/slow').then(() => { this.textContent = 'Sent' }); this.textContent = 'Sending'">Send</button>
  <button onclick="if (confirm('Delete all?') || confirm('Delete all?')) document.title = 'Empty'">Delete</button>
  <a href="/list" download="Übersicht.csv">List</a>
  <button onclick="file.click()">Attach</button> <input type="file" id="file" hidden onchange="names.textContent = file.files[0].name">
  <p id="names"></p>`;

test('an agent learns what a page asks, downloads and hides behind buttons', async () => {
  const { at } = await webSites((path) => {
    if (path === '/slow') return sleep(600, '');
    if (path !== '/list') return office;
    return { headers: { 'content-type': 'text/csv', 'content-disposition': 'attachment' }, body: 'a,b' };
  });
  const { manager, workspace } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const click = (text: string) => manager.batch(agent, { steps: [{ action: 'click', target: { text, exact: true } }] });
  expect((await click('Send')).changes.text).toContain('button "Sent"');
  expect(await click('Delete')).toMatchObject({
    title: 'Office',
    changes: { text: expect.stringContaining('got a no: "Delete all?". To say yes, I take the same step again.') },
  });
  expect(await click('Delete')).toMatchObject({ title: 'Empty' });

  const saved =
    /Downloaded to (\S+-Übersicht\.csv) in the workspace/.exec((await click('List')).changes.text)?.[1] ?? '';
  expect(readFileSync(join(workspace, saved), 'utf8')).toBe('a,b');
  const opened = await manager.open(agent, { url: at('1', '/list') });
  expect(opened).toMatchObject({ title: 'Empty', snapshot: expect.stringMatching(/^Downloaded to .*\n- heading/) });
  const asked: string[] = [];
  const attached = await manager.batch(agent, {
    steps: [{ action: 'upload', target: { text: 'Attach' }, files: [saved] }],
    before: async (_index, { action }) => {
      asked.push(action);
      return Yes.to(agent);
    },
  });
  expect(attached.changes.text).toContain('Übersicht.csv');
  expect(asked).toEqual(['click']);
}, 60_000);

test('the wheel turns the list that a step names', async () => {
  const { at } = await webSites(
    () => `<div role="list" style="height: 80px; overflow: auto" onscroll="document.title = 'Turned'">
      <div style="height: 900px"></div></div><div style="height: 4000px"></div>`,
  );
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  await manager.batch(agent, { steps: [{ action: 'scroll', target: { role: 'list' }, amount: 100 }] });
  await expect.poll(async () => (await manager.tabs(agent)).tabs[0]?.title).toBe('Turned');
}, 60_000);

test('a page that asks without end, and by itself, gets no yes and does not keep its agent', async () => {
  const { at, hits } = await webSites((path) =>
    path === '/' ? `<p>Hello<script>setInterval(() => confirm('Delete all?') && fetch('/deleted'), 20)</script>` : path,
  );
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  for (const _ of [1, 2]) await manager.open(agent, { url: at('1') });
  expect(await manager.open(agent, { url: at('1', '/out') })).toMatchObject({
    snapshot: expect.stringContaining('/out'),
  });
  expect(hits.filter((hit) => hit.endsWith('/deleted'))).toEqual([]);
}, 60_000);

test('in Secure mode no way that a page takes leads to a closed site', async () => {
  const closed = '127.0.0.3';
  const ways: Record<string, string> = {
    link: '<a href="CLOSED">go</a>',
    tab: '<a target="_blank" href="CLOSED">go</a>',
    redirect: '<a href="/hop">go</a>',
    'redirect in a tab': '<a target="_blank" href="/hop">go</a>',
    script: `<button onclick="window.open('CLOSED')">go</button>`,
    'script in a frame': `<iframe name="inner" srcdoc="<script>onmessage = () => (top.location = 'CLOSED')</script>"></iframe>
      <button onclick="inner.postMessage('')">go</button>`,
    'script in a tab that is there': `<button onclick="const tab = window.open('about:blank');
      setTimeout(() => (tab.location = 'CLOSED'), 50)">go</button>`,
    form: '<form method="post" action="CLOSED"><button>go</button></form>',
    'loaded ahead': `<script type="speculationrules">{"prefetch":[{"urls":["CLOSED"],"eagerness":"immediate"}]}</script>
      <a href="CLOSED">go</a>`,
  };
  const { at, hits } = await webSites((path) => {
    if (path === '/hop') return { to: at('3') };
    return ways[decodeURIComponent(path.slice(1))]?.replaceAll('CLOSED', at('3'));
  });
  const { manager } = agentBrowsers({ rules: { active: () => true, open: (_, site) => site !== closed } });
  for (const way of Object.keys(ways)) {
    await manager.open(agent, { url: at('1', `/${way}`) });
    const { changes, url, newTab } = await manager.batch(agent, {
      steps: [{ action: 'click', target: { text: 'go' } }],
      motion: 'instant',
    });
    expect(changes.text, way).toMatch(/^Secure mode held back the move to 127\.0\.0\.3/);
    if (!newTab) expect(url, way).toBe(at('1', `/${encodeURI(way)}`));
  }
  expect(hits.filter((hit) => hit.startsWith(closed))).toEqual([]);
}, 120_000);

test('a worker that a site left in the browser does not answer for it once it is closed', async () => {
  const worker = `onfetch = (event) => event.respondWith(new Response('from the worker', { headers: { 'content-type': 'text/html' } }));
    oninstall = () => skipWaiting(); onactivate = (event) => event.waitUntil(clients.claim())`;
  const { at, hits } = await webSites((path) => {
    if (path === '/worker.js') return { headers: { 'content-type': 'text/javascript' }, body: worker };
    if (path === '/links')
      return ['_self', '_blank'].map((to) => `<a target="${to}" href="${at('3')}">${to}</a>`).join(' ');
    return `<script>navigator.serviceWorker.register('/worker.js'); navigator.serviceWorker.ready.then(() => (document.title = 'Ready'))</script>`;
  });
  let mode = { active: false, open: true };
  const { manager } = agentBrowsers({ rules: { active: () => mode.active, open: () => mode.open } });
  await manager.open(agent, { url: at('3') });
  await expect.poll(async () => (await manager.tabs(agent)).tabs[0]?.title, { timeout: 10_000 }).toBe('Ready');
  expect((await manager.open(agent, { url: at('3', '/again') })).snapshot).toContain('from the worker');

  mode = { active: true, open: false };
  const before = hits.length;
  for (const text of ['_self', '_blank']) {
    await manager.open(agent, { url: at('1', '/links') });
    const { changes } = await manager.batch(agent, { steps: [{ action: 'click', target: { text } }] });
    expect(changes.text).toMatch(/^Secure mode held back the move to 127\.0\.0\.3/);
    expect(changes.text).not.toContain('from the worker');
  }
  expect(hits.slice(before).filter((hit) => hit.startsWith('127.0.0.3'))).toEqual([]);
}, 60_000);

test('on open sites Secure mode changes nothing: links into the middle of a page, two tabs with one address, the cache', async () => {
  const script = { 'content-type': 'text/javascript', 'cache-control': 'max-age=600' };
  const page = `<script src="/script.js"></script><a target="_blank" href="/text#part">part</a>
    <button onclick="window.open('/text')">open</button> <iframe src="FAR"></iframe>`;
  const { at, hits } = await webSites((path) => {
    if (path === '/script.js') return { headers: script, body: '' };
    return /text|frame/.test(path) ? '<title>Text</title>' : page.replace('FAR', at('3', '/frame'));
  });
  const { manager } = agentBrowsers({ rules: { active: () => true, open: (_, site) => site === '127.0.0.1' } });
  for (const path of ['/', '/again']) await manager.open(agent, { url: at('1', path) });
  const steps = ['part', 'open', 'open'].map((text) => ({ action: 'click', target: { text } }) as const);
  await manager.batch(agent, { steps });
  const { tabs } = await manager.tabs(agent);
  expect(tabs.map(({ title, url }) => `${title} ${url}`).slice(1)).toEqual(
    ['/text#part', '/text', '/text'].map((path) => `Text ${at('1', path)}`),
  );
  expect(hits.filter((hit) => hit.endsWith('/script.js'))).toHaveLength(1);
  expect(hits.filter((hit) => hit.endsWith('/text'))).toHaveLength(3);
  expect(hits.filter((hit) => hit.endsWith('/frame'))).toHaveLength(2);
}, 60_000);

test('the person goes wherever they like in Secure mode, also where their address leads on', async () => {
  const { at } = await webSites((path) => (path === '/hop' ? { to: at('3', '/there') } : '<title>There</title>'));
  const { manager } = agentBrowsers({ rules: { active: () => true, open: () => false } });
  await manager.openForPerson(agent, at('1', '/hop'));
  const view = manager.viewOf(agent);
  expect(view?.active?.url()).toBe(at('3', '/there'));
  const page = view?.active && (await view.personOpen(view.active, at('2', '/hop')));
  expect(page?.url()).toBe(at('3', '/there'));
}, 60_000);

test('a form that is sent into a new tab arrives whole in Secure mode too', async () => {
  const form =
    '<form method="post" target="_blank" action="/done"><input name="a" value="1"><button>go</button></form>';
  const { at, hits } = await webSites((path, { body }) => (path === '/done' ? `got ${body}` : form));
  const { manager } = agentBrowsers({ rules: { active: () => true, open: () => false } });
  await manager.open(agent, { url: at('1') });
  const sent = await manager.batch(agent, { steps: [{ action: 'click', target: { text: 'go' } }] });
  expect(sent).toMatchObject({ tab: 't2', newTab: true, snapshot: expect.stringContaining('got a=1') });
  expect(hits.filter((hit) => hit.endsWith('/done'))).toHaveLength(1);
}, 60_000);

test('a page that hangs, floods or crashes keeps neither its agent nor the runtime', async () => {
  const pages: Record<string, string> = {
    '/blanks': `<pre>${' '.repeat(1e6)}x</pre>`,
    '/windows': '<p>windows<script>for (let i = 0; i < 50; i++) open("/")</script>',
    '/hangs': '<title>Hangs</title><p>hangs<script>onclick = () => { for (;;); }</script>',
  };
  const { at } = await webSites((path) => pages[path]);
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1', '/blanks') });
  expect((await manager.extract(agent)).text).toBe('x');
  await manager.open(agent, { url: at('1', '/windows') });
  expect((await manager.tabs(agent)).tabs).toHaveLength(1);

  await manager.open(agent, { url: at('1', '/hangs') });
  const { session, page } = await manager.tabOf(agent);
  page.click('p').catch(() => {});
  await manager.open(agent, { url: at('1'), newTab: true });
  expect((await manager.tabs(agent)).tabs).toMatchObject([{ tab: 't1' }, { tab: 't2', active: true }]);

  const devtools = await session.context.newCDPSession((await manager.tabOf(agent)).page);
  devtools.send('Page.crash').catch(() => {});
  await expect.poll(async () => (await manager.tabs(agent)).tabs).toMatchObject([{ tab: 't1' }]);
}, 60_000);

test('a pop-up that the browser blocks keeps nobody waiting, and a tab that opens is waited for', async () => {
  const { at } = await webSites(async (path) => {
    if (path === '/tab') await sleep(500);
    return path === '/' ? '<script>open("/advert")</script><button onclick="window.open(`/tab`)">go' : 'here';
  });
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: 'about:blank' });
  const { session, page } = await manager.tabOf(agent);
  await page.goto(at('1'));
  expect(await Promise.race([session.arriving.settled(), sleep(3000, 'still waiting')])).toBeUndefined();
  await page.click('button');
  await session.arriving.settled();
  expect(session.context.pages()).toHaveLength(2);
}, 60_000);

test('orders that wait for the person outlive a long absence, and the next errands of its agent', async () => {
  const { at } = await webSites(() => '<p>here');
  const { manager } = agentBrowsers({ idleMs: 4000 });
  const parts = [{ part: 'shoes' }, { part: 'hats' }];
  for (const use of parts) await manager.open(agent, { url: at('1', `/${use.part}`), use });
  for (const use of parts) manager.leaveForPerson(agent, { use });
  await sleep(5000);
  for (const use of parts) await manager.open(agent, { url: at('2'), use });
  const { tabs } = await manager.tabs(agent);
  expect(tabs.map(({ url }) => url)).toEqual([at('1', '/shoes'), at('1', '/hats'), at('2'), at('2')]);
}, 60_000);

test('an agent gets its browser back from a person who forgot about it', async () => {
  const { manager } = agentBrowsers({ idleMs: 4000, longestLeftMs: 6000 });
  await manager.open(agent, { url: 'about:blank' });
  const ends: TakeoverEnd[] = [];
  manager.takeovers.onEnd((end) => ends.push(end));
  manager.takeovers.start(agent);
  expect(() => manager.takeovers.guard(agent, { conversationId: '1.1' })).toThrow('taken over');
  await sleep(5000);
  expect(manager.isOpen(agent)).toBe(true);
  await expect.poll(() => ends, { timeout: 20_000 }).toMatchObject([{ reason: 'closed', wake: true }]);
}, 60_000);

test('however many people write to an agent, few browsers are open for them', async () => {
  const { manager } = agentBrowsers({ mostApart: 2 });
  const open = (people: string) => manager.open(ownBrowser(`${agent} for:${people}`), { url: 'about:blank' });
  await manager.open(agent, { url: 'about:blank' });
  for (const people of ['ann', 'ben', 'ann', 'eve']) await open(people);
  const isOpen = ['', ' for:ann', ' for:ben', ' for:eve'].map((people) => manager.isOpen(agent + people));
  expect(isOpen).toEqual([true, true, false, true]);
}, 60_000);

test('a browser that was closed in the person’s sight starts out of it again', async () => {
  const asked: [wanted: boolean, open: number][] = [];
  const wantAgentWindow = async ({ wanted }: { wanted: boolean }) => asked.push([wanted, manager.agents().length]);
  const { manager } = agentBrowsers({ host: { wantAgentWindow } });
  await manager.open(agent, { url: 'about:blank' });
  await manager.viewOf(agent)?.onScreen(true);
  await manager.close(agent);
  asked.length = 0;
  await manager.open(agent, { url: 'about:blank' });
  expect(asked[0]).toEqual([false, 0]);
}, 60_000);

test('a step under which the tab closes may have had its effect', async () => {
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: 'about:blank' });
  await manager.open(agent, { url: 'about:blank', newTab: true });
  const done = await manager.batch(agent, {
    steps: [{ action: 'press', key: 'Enter' }],
    before: async (_index, _step, page) => {
      await page.close();
      return Yes.to(agent);
    },
  });
  expect(done).toMatchObject({
    tab: 't1',
    done: 0,
    mayHaveRun: true,
    failure: expect.stringContaining('may have run'),
  });
}, 60_000);

/** Of the agent's browser. */
function pidOf(data: string): number {
  const [, pid] = /-(\d+)$/.exec(readlinkSync(join(data, 'browser-profiles', agent, 'SingletonLock'))) ?? [];
  return Number(pid);
}

test('an address that is dead keeps no other from its page, opened at once or one after the other', async () => {
  const { manager } = agentBrowsers();
  const { at } = await webSites((path) => path);
  // No browser asks anything of this port.
  const dead = 'http://127.0.0.1:9/dead';
  const open = (url: string) =>
    manager.open(agent, { url }).then(({ snapshot }) => /\/\w+$/.exec(snapshot)?.[0], errorText);
  const urls = [at('1', '/a'), dead, at('1', '/b'), dead, at('1', '/c')];
  const refused = expect.stringContaining('could not be loaded');
  const expected = ['/a', refused, '/b', refused, '/c'];
  expect(await Promise.all(urls.map(open))).toEqual(expected);
  const inTurn: unknown[] = [];
  for (const url of urls) inTurn.push(await open(url));
  expect(inTurn).toEqual(expected);
}, 60_000);

test('an agent whose browser was killed is told, in place of an empty page', async () => {
  const { manager, data } = agentBrowsers();
  const { at } = await webSites(() => '<p>Half an order');
  await manager.open(agent, { url: at('1', '/order') });
  process.kill(pidOf(data), 'SIGKILL');
  await expect.poll(() => manager.isOpen(agent)).toBe(false);
  await expect(manager.snapshot(agent)).rejects.toThrow(`I was at ${at('1', '/order')}: browser.open`);
  expect((await manager.open(agent, { url: at('1', '/order') })).snapshot).toContain('Half an order');
}, 60_000);

test('a browser that does not close is ended, and its agent opens it again', async () => {
  const { manager, data } = agentBrowsers();
  await manager.open(agent, { url: 'about:blank' });
  const pid = pidOf(data);
  process.kill(pid, 'SIGSTOP');
  await manager.close(agent);
  expect(processAlive(pid)).toBe(false);
  expect(await manager.open(agent, { url: 'about:blank' })).toMatchObject({ tab: 't1' });
}, 60_000);
