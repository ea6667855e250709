import { expect, test } from 'vitest';
import { webSites } from '../../../runtime/browser/browser.test-support.ts';
import { DocumentHold } from '../../platform/chromium/document-hold.ts';
import { realTabs } from '../real-tabs.test-support.ts';
import { DevtoolsSession } from '../session/devtools-session.ts';
import type { SideTab } from '../session/side-tab.ts';
import { SiteGuard } from './site-guard.ts';

const worker = `addEventListener('fetch', (event) => event.request.mode === 'navigate' &&
  event.respondWith(new Response('<title>From the worker</title>', { headers: { 'content-type': 'text/html' } })))`;

test('a page leads an agent to no closed site, whichever way it takes', async () => {
  const { at, hits } = await webSites((path, { host }) => {
    if (path === '/hop') return { to: at('3', '/hopped') };
    if (path === '/worker.js') return { headers: { 'content-type': 'text/javascript' }, body: worker };
    const link = (id: string, url: string, more = '') => `<a id="${id}" href="${url}" ${more}>${id}</a>`;
    return `<title>${host}</title> ${link('straight', at('3'))} ${link('redirect', '/hop')}
      ${link('tab', at('3'), 'target="_blank"')} ${link('tab redirect', '/hop', 'target="_blank" rel="noopener"')}
      ${link('worker', localhost)} ${link('open', at('2'))} ${link('own', '/more', 'target="_blank"')}`;
  });
  const localhost = at('1').replace('127.0.0.1', 'localhost');
  const { browser, open } = realTabs();
  const hold = new DocumentHold(browser);
  const guard = new SiteGuard((mayLoad) => hold.set(mayLoad));
  const web = await open(localhost);
  const cdp = new DevtoolsSession(web);
  const tab = { cdp } as SideTab;
  await cdp.ready();
  const register = `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready)`;
  await cdp.send('Runtime.evaluate', { expression: register, awaitPromise: true });

  await web.load(at('1'));
  await guard.set(tab, { sites: ['127.0.0.2'] });
  const follow = async (id: string) => {
    hits.length = 0;
    const expression = `link = document.getElementById('${id}'); link?.click(); Boolean(link)`;
    const click = () => cdp.raw('Runtime.evaluate', { expression, userGesture: true });
    await expect.poll(click).toMatchObject({ result: { value: true } });
  };
  for (const way of ['straight', 'redirect', 'tab', 'tab redirect', 'worker']) {
    await follow(way);
    const held = way === 'worker' ? 'localhost' : '127.0.0.3';
    await expect.poll(() => guard.takeHeld(tab), { message: way }).toContain(`the move to ${held}`);
    expect(
      hits.filter((hit) => hit.startsWith(held)),
      way,
    ).toEqual([]);
    expect(cdp.mainUrl, way).toBe(at('1'));
  }
  const tabs = async () => {
    const { targetInfos } = await browser.call('Target.getTargets');
    const pages = (targetInfos as { type: string; url: string }[]).filter(({ type }) => type === 'page');
    return pages.map(({ url }) => url).filter((url) => url.startsWith('http'));
  };
  await expect.poll(tabs).toEqual([at('1')]);

  await follow('own');
  await expect.poll(tabs).toContain(at('1', '/more'));
  await follow('open');
  await expect.poll(() => cdp.mainUrl).toBe(at('2'));
  await follow('straight');
  await expect.poll(() => guard.takeHeld(tab)).toContain('127.0.0.3');
  await guard.release(tab);
  await follow('straight');
  await expect.poll(() => cdp.mainUrl).toBe(at('3'));
  expect(guard.takeHeld(tab)).toBe('');
});
