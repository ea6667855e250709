import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { HiddenBySite } from '../../common/browser/hidden-by-site.ts';
import { asObject, asText, type JsonObject } from '../../common/json.ts';
import { findChromium } from '../../scripts/find-chromium.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { startChromium } from '../platform/chromium/start-chromium.ts';
import type { Devtools, WebTab } from '../platform/web-tabs.ts';
import { learnHidden } from './reading/hidden-fields.ts';
import { DevtoolsSession } from './session/devtools-session.ts';
import type { SideTab } from './session/side-tab.ts';

type Pages = Record<string, string | ((port: number) => string)>;

/** A page of a real browser. "//other/…" in a page leads to another site, which has the same pages. */
export async function openSideTab(pages: Pages) {
  const { onTestFinished } = await import('vitest');
  const server = createServer((request, response) => {
    const page = pages[(request.url ?? '').replace(/\?.*/, '')] ?? '';
    const text = typeof page === 'string' ? page : page(port);
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end(text.replaceAll('//other/', `//localhost:${port}/`));
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  const { port } = server.address() as AddressInfo;

  const profile = tempFolder();
  const env = { PATH: process.env.PATH, HOME: profile };
  const args = ['--headless=new', '--site-per-process', '--window-size=1000,700'];
  const browser = startChromium({ program: findChromium() ?? '', profile, env, args });
  onTestFinished(async () => {
    await browser.close();
    server.closeAllConnections();
    server.close();
  });
  const { targetId } = await browser.call('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await browser.call('Target.attachToTarget', { targetId, flatten: true });
  const devtoolsOf = (session: string): Devtools => ({
    call: (method, params) => browser.call(method, params, session),
    on: (event, listener) => browser.on(event, (params, from) => void (from === session && listener(params))),
    child: devtoolsOf,
  });
  const devtools = devtoolsOf(asText(sessionId));
  const state = { url: '', title: '', developerTools: false };
  const cdp = new DevtoolsSession({ state, devtools } as unknown as WebTab);
  const hidden = new HiddenBySite();
  const tab = { cdp, hidden, refs: new Map(), doc: 0, refreshHidden: () => learnHidden(cdp, hidden) };
  const reports: JsonObject[] = [];
  cdp.onAll('Runtime.bindingCalled', ({ payload }) => void reports.push(JSON.parse(asText(payload)) as JsonObject));
  cdp.on('Page.frameNavigated', ({ frame }) => {
    if (asObject(frame).parentId) return;
    tab.doc++;
    tab.refs.clear();
  });
  await cdp.ready();

  const at = (path: string) => `http://127.0.0.1:${port}${path}`;
  return {
    tab: tab as unknown as SideTab,
    cdp,
    reports,
    at,
    async load(path: string) {
      const loaded = new Promise<void>((done) => {
        const stop = cdp.on('Page.loadEventFired', () => {
          stop();
          done();
        });
      });
      await cdp.send('Page.navigate', { url: at(path) });
      await loaded;
      state.title = String(await evaluate('document.title'));
    },
    evaluate,
    /** In the page's own world, as its scripts. */
  };

  async function evaluate(expression: string): Promise<unknown> {
    const { result } = await cdp.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true });
    return asObject(result).value;
  }
}
