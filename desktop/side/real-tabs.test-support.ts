import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { asObject, asText, type JsonObject } from '../../common/json.ts';
import type { BrowserPipe } from '../platform/chromium/browser-pipe.ts';
import { findChromium, startChromium } from '../platform/chromium/start-chromium.ts';
import { FakeWebTab } from '../platform/fake/fake-web-tabs.ts';
import type { Devtools, WebTab } from '../platform/web-tabs.ts';

/** A browser without a window, whose pages stand in for the websites in the app's. */
export function realTabs() {
  const home = mkdtempSync(join(tmpdir(), 'tabs-'));
  const env = { PATH: '/usr/bin:/bin', HOME: home, LANG: 'C.UTF-8' };
  const args = ['--headless=new', '--window-size=1000,700'];
  const profile = join(home, 'profile');
  const browser = startChromium({ program: findChromium(env) ?? '', profile, env, args, showsWebsites: true });
  onTestFinished(async () => {
    await browser.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  return {
    browser,
    async open(url = 'about:blank'): Promise<WebTab> {
      const { targetId } = await browser.call('Target.createTarget', { url: 'about:blank', newWindow: true });
      const { sessionId } = await browser.call('Target.attachToTarget', { targetId, flatten: true });
      const tab = await realTab(devtoolsOf(browser, asText(sessionId)));
      if (url !== 'about:blank') await tab.load(url);
      return tab;
    },
  };
}

async function realTab(devtools: Devtools) {
  const tab = new FakeWebTab();
  tab.move({ shown: true });
  devtools.on('Page.frameStartedLoading', () => tab.move({ loading: true }));
  devtools.on('Page.frameStoppedLoading', () => tab.move({ loading: false }));
  devtools.on('Page.frameNavigated', ({ frame }) => {
    const { parentId, url } = asObject(frame);
    if (!parentId) tab.move({ url: asText(url) }, 'navigated');
  });
  // The browser does not always tell of the title that a page comes with.
  devtools.on('Page.loadEventFired', async () => {
    const { result } = await devtools
      .call('Runtime.evaluate', { expression: 'document.title' })
      .catch(() => ({}) as JsonObject);
    tab.move({ title: asText(asObject(result).value) || tab.state.title });
  });
  await devtools.call('Page.enable');
  async function load(url: string): Promise<void> {
    const loaded = new Promise<void>((resolve) => void devtools.on('Page.loadEventFired', () => resolve()));
    await devtools.call('Page.navigate', { url });
    await loaded;
  }
  return Object.assign(tab as Omit<FakeWebTab, 'devtools'>, { devtools, load });
}

function devtoolsOf(browser: BrowserPipe, session: string): Devtools {
  return {
    call: (method, params) => browser.call(method, params, session),
    on: (event, listener: (params: JsonObject) => void) =>
      browser.on(event, (params, from) => {
        if (from === session) listener(params);
      }),
    child: (id) => devtoolsOf(browser, id),
  };
}
