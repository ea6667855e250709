import { expect, test } from 'vitest';
import { agentBrowsers, webSites } from '../browser.test-support.ts';
import { waitForPage } from './wait-for-page.ts';

test('what came while a wait was called off is told with the next step', async () => {
  const { at } = await webSites(() => '<h1>Shop</h1><p>Nothing yet</p>');
  const { manager } = agentBrowsers();
  const agent = '1.1.5';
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
