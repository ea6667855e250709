import type { Browser } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import { fillBigCompany } from './big-company.ts';
import { report } from './measure.ts';
import { keepSocket, medianOf } from './page-steps.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    const small = await measure(browser, 30);
    const big = await measure(browser, 1000);
    report(
      'ms',
      { label: 'type a key beside a list of 1,000 chats', value: big.key },
      { label: 'of 30', value: small.key },
    );
    report('ms', { label: 'a chat moves to the top of 1,000', value: big.move }, { label: 'of 30', value: small.move });
  } finally {
    await browser.close();
  }
}

function measure(browser: Browser, size: number): Promise<{ key: number; move: number }> {
  return withFolder(async (data) => {
    const { chats } = await withServices(data, ({ db }) =>
      fillBigCompany(db, { agents: 5, chats: size, messages: size * 100, tasks: 0 }),
    );
    return withRuntimeOn(data, async (runtime) => {
      const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, serviceWorkers: 'block' });
      await page.addInitScript(keepSocket);
      await page.goto(`${runtime.url}/#/chat/${chats[0]}?token=${runtime.token}`);
      await page.locator('[role=log][aria-busy=false]').waitFor();
      const all = (await runtime.call('chats.list')).filter(({ id }) => chats.includes(id));
      await page.evaluate(`window.chats = ${JSON.stringify(all)};
        window.touch = (chat, n) => socket.onmessage({ data: JSON.stringify({ event: 'conversation.upserted', data: { ...chat, lastMessageAt: Date.now() + n } }) });
        chats.forEach((chat) => touch(chat, -1000 - Math.random()))`);
      const key = await medianOf(page, `document.execCommand('insertText', false, n % 6 ? 'a' : ' ')`);
      const move = await medianOf(page, 'await touch(chats[n % 25], n)');
      await page.close();
      return { key, move };
    });
  });
}
