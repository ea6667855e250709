import type { Browser, Page } from 'playwright-core';
import { launchChromium } from '../tests/support/launch-chromium.ts';
import { sampleLine } from '../tests/support/sample-line.ts';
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
  /** The page's own work for one piece of an answer that streams in. */
  delta: number[];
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
    compare('draw the next words of an answer in it', long.delta, short.delta);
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
  const times: Times = { open: [], firstPage: [], deepPage: [], delta: [] };
  for (let round = 0; round < rounds; round++) {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.addInitScript(keepSocket);
    await page.goto(url, { waitUntil: 'commit' });
    times.open.push(await shownAt(page, 60));
    times.delta.push(await streamAnswer(page));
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
    const [before, start] = [rows[0], performance.now()];
    list.scrollTop = 0;
    while (rows[0] === before) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
}

/** A text, because the bench's compiler would add helpers to a class that the page does not have. */
const keepSocket = `WebSocket = class extends WebSocket {
  constructor(...given) { super(...given); window.socket = this; }
}`;

/** Plays the runtime's events into the page's socket, and takes the answer away again. */
function streamAnswer(page: Page): Promise<number> {
  return page.evaluate(
    async (line) => {
      const socket: WebSocket = Reflect.get(window, 'socket');
      const conversationId = decodeURIComponent(location.hash.split(/[/?]/)[2] ?? '');
      const rows = document.getElementsByTagName('article');
      const [before, deltas] = [rows.length, 100];
      let spent = 0;
      for (let count = 1; count <= deltas; count++) {
        const data = { ...line, conversationId, body: 'Some **more** words of the answer.\n\n'.repeat(count) };
        await new Promise(requestAnimationFrame);
        const start = performance.now();
        socket.dispatchEvent(new MessageEvent('message', { data: JSON.stringify({ event: 'message.created', data }) }));
        await new Promise((resolve) => setTimeout(resolve));
        spent += performance.now() - start;
      }
      if (rows.length !== before + 1) throw new Error('The answer was not drawn.');
      const removal = { event: 'message.removed', data: { conversationId, id: line.id } };
      socket.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(removal) }));
      while (rows.length > before) await new Promise(requestAnimationFrame);
      return spent / deltas;
    },
    sampleLine(1_000_000, { state: 'streaming' }),
  );
}
