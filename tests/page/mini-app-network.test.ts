import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { BrowserContext } from 'playwright-core';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sandboxDocument } from '../../common/blocks/sandbox-document.ts';
import { appPageHeaders } from '../../common/content-policy.ts';
import { findChromium } from '../../scripts/find-chromium.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { fence } from './scripted-chat.ts';
import { openListener, waysOut } from './ways-out.ts';

interface Served {
  headers: Record<string, string>;
  html: string;
}

/** Runs every way in a frame of its own, as `serve` makes it, and gives the list that the sockets fill. */
async function tryWays(
  browser: BrowserContext,
  ways: string[],
  serve: (html: string) => Promise<Served>,
  framed: boolean,
) {
  const heard = new Set<string>();
  const pages: Served[] = [];
  for (const way of ways) {
    const listener = await openListener(() => heard.add(way));
    onTestFinished(listener.close);
    pages.push(await serve(waysOut[way]!.replaceAll('PLACE', listener.place)));
  }
  const frames = pages.map(
    (_, at) => `<iframe ${framed ? 'sandbox="allow-scripts allow-forms"' : ''} src="/${at}"></iframe>`,
  );
  const top = { headers: framed ? appPageHeaders : {}, html: frames.join('') };
  const unasked = new Set(pages.map((_, at) => `/${at}`));
  const server = createServer(({ url = '' }, response) => {
    unasked.delete(url);
    const { headers, html } = pages[Number.parseInt(url.slice(1), 10)] ?? top;
    response.writeHead(200, { 'content-type': 'text/html', ...headers }).end(html);
  });
  onTestFinished(() => void server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Frames that leave or open their document anew can keep the page from ever counting as loaded.
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await (await browser.newPage()).goto(address, { waitUntil: 'commit' });
  await expect.poll(() => unasked.size, { timeout: 30_000 }).toBe(0);
  return heard;
}

test('no packet leaves a mini-app by any way that works for an ordinary frame', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId: conversationId } = await firstChat(runtime);
  // A private profile opens no connection ahead of time, and would hide those ways.
  const browser = await chromium.launchPersistentContext('', { executablePath: findChromium() });
  onTestFinished(() => browser.close());

  async function asServed(html: string): Promise<Served> {
    const { id: messageId } = await runtime.call('messages.send', {
      conversationId,
      body: fence('app', html),
      silent: true,
    });
    const { url } = await runtime.call('blocks.sandboxUrl', { messageId, blockIndex: 0 });
    const response = await fetch(runtime.url + url);
    return { headers: Object.fromEntries(response.headers), html: await response.text() };
  }
  // What a browser makes of it that knows no list of allowed connections.
  async function inOlderBrowser(html: string): Promise<Served> {
    const served = await asServed(html);
    delete served.headers['connection-allowlist'];
    return served;
  }
  const bare = async (html: string) => ({ headers: {}, html: sandboxDocument('', undefined) + html });

  const all = Object.keys(waysOut);
  const webRtc = all.filter((way) => way.startsWith('WebRTC'));
  const knowsList = Number.parseInt(browser.browser()!.version(), 10) >= 156;
  const sealed = [
    await tryWays(browser, knowsList ? all : [], asServed, true),
    await tryWays(browser, webRtc, inOlderBrowser, true),
  ];
  // The control starts last: by the time all its packets are here, those of the sealed frames would be too.
  // Among so many frames the browser now and then loses a navigation, so what stays silent is tried again.
  let silent = all;
  for (let round = 0; round < 4 && silent.length > 0; round++) {
    const heard = await tryWays(browser, silent, bare, false);
    await vi.waitUntil(() => heard.size === silent.length, 8000).catch(() => {});
    silent = silent.filter((way) => !heard.has(way));
  }
  expect(silent).toEqual([]);
  expect(sealed.map((heard) => [...heard])).toEqual([[], []]);
}, 120_000);
