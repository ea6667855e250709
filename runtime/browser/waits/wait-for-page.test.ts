import { expect, test } from 'vitest';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';
import { type PageWait, waitForPage } from './wait-for-page.ts';

const agent = ownBrowser('1.1.5');

test('what came while a wait was called off is told with the next step', async () => {
  const { at } = await webSites(() => '<h1>Shop</h1><p>Nothing yet</p>');
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const { page } = await manager.tabOf(agent);
  const stop = new AbortController();
  const wait = { condition: { text: 'never' }, timeoutMs: 30_000, signal: stop.signal };
  const waiting = expect(waitForPage(manager, agent, wait)).rejects.toThrow('enough');
  await page.waitForFunction('Object.keys(window.__otPageWaits ?? {}).length > 0');
  await page.evaluate(`document.querySelector('p').textContent = 'News'`);
  stop.abort(new Error('enough'));
  await waiting;
  const { changes } = await manager.batch(agent, { steps: [{ action: 'hover', target: { css: 'h1' } }] });
  expect(changes.text).toContain('News');
}, 60_000);

test('a wait sees what stands on buttons and in frames', async () => {
  const frame = `<input type="submit"><script>setTimeout(() => { document.querySelector('input').value = 'Go on' }, 300)</script>`;
  const { at } = await webSites((path) => (path === '/frame' ? frame : '<iframe src="/frame"></iframe>'));
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const wait = { condition: { text: 'go on' }, timeoutMs: 10_000, signal: new AbortController().signal };
  expect(await waitForPage(manager, agent, wait)).toMatchObject({ met: true });
}, 60_000);

test('a text in a frame of another site is there, and not gone', async () => {
  const { at } = await webSites((path) =>
    path === '/pay' ? '<p>Payment runs</p>' : `<iframe src="${at('2', '/pay')}"></iframe>`,
  );
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const wait = (condition: PageWait['condition'], timeoutMs: number) =>
    waitForPage(manager, agent, { condition, timeoutMs, signal: new AbortController().signal });
  expect(await wait({ text: 'payment runs' }, 10_000)).toMatchObject({ met: true });
  expect(await wait({ gone: 'payment runs' }, 500)).toMatchObject({ met: false });
}, 60_000);

test('a text is not gone from a page that is still to come', async () => {
  let send = (_: string) => {};
  const { at } = await webSites((path) => {
    if (path === '/') return '<p>Payment runs</p>';
    if (path === '/next') return '<head><script src="/slow.js"></script></head><body>Payment runs</body>';
    return new Promise((resolve) => {
      send = resolve;
    });
  });
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const { page } = await manager.tabOf(agent);
  const asked = page.waitForRequest(/slow/);
  await page.evaluate(() => void (location.href = '/next'));
  await asked;
  const wait = { condition: { gone: 'payment runs' }, timeoutMs: 500, signal: new AbortController().signal };
  const waiting = waitForPage(manager, agent, wait);
  setTimeout(() => send(''), 1000);
  expect(await waiting).toMatchObject({ met: false });
}, 60_000);

test('a page is idle once it has what it asked for, however long it is there', async () => {
  let answer = (_: string) => {};
  const { at } = await webSites((path) =>
    path === '/prices'
      ? new Promise((resolve) => {
          answer = resolve;
        })
      : `<button onclick="fetch('/prices').then((it) => it.text()).then((it) => document.body.append(it))">Load</button>`,
  );
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const { page } = await manager.tabOf(agent);
  await page.waitForLoadState('networkidle');
  const asked = page.waitForRequest(/prices/);
  await page.click('button');
  await asked;
  const wait = (timeoutMs: number) =>
    waitForPage(manager, agent, { condition: { idle: true }, timeoutMs, signal: new AbortController().signal });
  expect(await wait(1000)).toMatchObject({ met: false });
  answer('12 €');
  const { met, snapshot } = await wait(10_000);
  expect({ met, snapshot }).toMatchObject({ met: true, snapshot: expect.stringContaining('12 €') });
}, 60_000);

test('a wait guesses no password from the address that a page puts it into', async () => {
  const { at } = await webSites(
    () =>
      `<input type=password><script>oninput = ({ target }) => history.replaceState(0, '', '?of=' + target.value)</script>`,
  );
  const { manager } = agentBrowsers();
  await manager.open(agent, { url: at('1') });
  const { page } = await manager.tabOf(agent);
  await page.locator('input').pressSequentially('hunter-2-x');
  const wait = (url: string) =>
    waitForPage(manager, agent, { condition: { url }, timeoutMs: 500, signal: new AbortController().signal });
  await expect.poll(() => page.url()).toContain('hunter-2-x');
  expect(await wait('?of=hunt')).toMatchObject({ met: false });
  expect(await wait('?of=')).toMatchObject({ met: true });
}, 60_000);
