import type { Browser, Page } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import { fillBigCompany } from './big-company.ts';
import { percentile, report } from './measure.ts';
import { withFolder, withRuntimeOn } from './with-runtime.ts';
import { withServices } from './with-services.ts';

const rounds = 7;
const deepPages = 30;

interface Times {
  open: number[];
  firstPage: number[];
  /** The last page of a long way back. */
  deepPage: number[];
}

export async function run(): Promise<void> {
  const browser = await launchChromium();
  try {
    const short = await measureChat(browser, 100);
    const long = await measureChat(browser, 100_000);
    const compare = (label: string, ours: number[], baseline: number[]) =>
      report(
        'ms',
        { label, value: percentile(ours, 50) },
        { label: 'a chat of 100 lines', value: percentile(baseline, 50) },
      );
    compare('load the page with a chat of 100,000 lines open', long.open, short.open);
    compare('page back in it', long.firstPage, short.firstPage);
    compare(`page back in it for the ${deepPages}th time`, long.deepPage, short.firstPage);
  } finally {
    await browser.close();
  }
}

function measureChat(browser: Browser, messages: number): Promise<Times> {
  return withFolder(async (data) => {
    const { chats } = await withServices(data, ({ db }) =>
      fillBigCompany(db, { agents: 1, chats: 1, messages, tasks: 0 }),
    );
    return withRuntimeOn(data, ({ url, token }) =>
      readChat(browser, `${url}/#/chat/${chats[0]}?token=${token}`, messages),
    );
  });
}

async function readChat(browser: Browser, url: string, messages: number): Promise<Times> {
  const times: Times = { open: [], firstPage: [], deepPage: [] };
  for (let round = 0; round < rounds; round++) {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.goto(url, { waitUntil: 'commit' });
    times.open.push(await shownAt(page, 60));
    times.firstPage.push(await pageBack(page));
    if (messages > 60 * deepPages) {
      for (let pages = 2; pages < deepPages; pages++) await pageBack(page);
      times.deepPage.push(await pageBack(page));
    }
    await page.close();
  }
  return times;
}

/** The page's own time of the first frame with that many rows. */
async function shownAt(page: Page, rows: number): Promise<number> {
  const reached = (count: number) => document.getElementsByTagName('article').length >= count && performance.now();
  return Number(await (await page.waitForFunction(reached, rows)).jsonValue());
}

function pageBack(page: Page): Promise<number> {
  return page.locator('.message-scroller').evaluate(async (list) => {
    const rows = list.getElementsByTagName('article');
    const [before, start] = [rows.length, performance.now()];
    list.scrollTop = 0;
    while (rows.length === before) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
}
