import { expect, test } from 'vitest';
import { agentBrowsers, ownBrowser, webSites } from '../browser.test-support.ts';
import { waitForPage } from './wait-for-page.ts';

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
