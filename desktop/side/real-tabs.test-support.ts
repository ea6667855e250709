import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import { asObject, asText, type JsonObject } from '../../common/json.ts';
import type { BrowserPipe } from '../platform/chromium/browser-pipe.ts';
import { freePage } from '../platform/chromium/free-page.ts';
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
  let shown = '';
  const loaded = new Set<string>();
  devtools.on('Page.frameNavigated', ({ frame }) => {
    const { parentId, url, loaderId } = asObject(frame);
    if (parentId) return;
    shown = asText(loaderId);
    tab.move({ url: asText(url) }, 'navigated');
  });
  // The browser does not always tell of the title that a page comes with.
  devtools.on('Page.loadEventFired', async () => {
    loaded.add(shown);
    const { result } = await devtools
      .call('Runtime.evaluate', { expression: 'document.title' })
      .catch(() => ({}) as JsonObject);
    tab.move({ title: asText(asObject(result).value) || tab.state.title });
  });
  await devtools.call('Page.enable');
  async function load(url: string): Promise<void> {
    const { loaderId, errorText } = await devtools.call('Page.navigate', { url });
    expect(errorText, url).toBeUndefined();
    // The page before it may only now have loaded.
    await expect.poll(() => loaded.has(asText(loaderId)), { message: url, timeout: 60_000 }).toBe(true);
  }
  let asks = false;
  devtools.on('Page.javascriptDialogOpening', () => void (asks = true));
  devtools.on('Page.javascriptDialogClosed', () => void (asks = false));
  const free = async () => void (asks || (await freePage(devtools)));
  return Object.assign(tab as Omit<FakeWebTab, 'devtools'>, { devtools, load, free });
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
