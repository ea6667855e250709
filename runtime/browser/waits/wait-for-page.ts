import { setTimeout as sleep } from 'node:timers/promises';
import type { Frame, Page } from 'playwright-core';
import { addressMatcher } from '../../../common/browser/address-matcher.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { shownText } from '../../../common/in-page/shown-text.ts';
import { stopWaiting, waitForChange } from '../../../common/in-page/wait-for-change.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { BrowserManager } from '../browser-manager.ts';
import { pathOf } from '../reading/frame-path.ts';
import type { BrowserUse, PageReview } from '../reading/page-state.ts';
import type { BrowserSession } from '../sessions/browser-session.ts';
import type { BrowserId } from '../sessions/whose-browser.ts';
import { actionError } from '../steps/action-error.ts';

/** One of them. */
export interface PageCondition {
  text?: string;
  gone?: string;
  /** A part of the address, or a pattern with "*". */
  url?: string;
  change?: boolean;
  idle?: boolean;
}

export interface PageWait {
  condition: PageCondition;
  timeoutMs: number;
  tab?: string;
  full?: boolean;
  use?: BrowserUse;
  signal: AbortSignal;
}

const movedOn =
  /execution context was destroyed|navigat|target (page, context or browser has been )?closed|frame was detached/i;
const quietMs = 500;
/** What changes in a frame, or without a new element, is found when the page is looked at again. */
const lookMs = 500;
const restMs = 100;
const answerMs = 2000;
let lastId = 0;

/** Waits until the condition holds, and gives what has changed on the page since. */
export async function waitForPage(
  browsers: BrowserManager,
  browserId: BrowserId,
  { condition, timeoutMs, tab, full, use, signal }: PageWait,
): Promise<PageReview & { met: boolean }> {
  const { text = '', gone = '', url, change, idle } = condition;
  if ([text, gone, url, change, idle].filter(Boolean).length !== 1) {
    throwBadRequest('Wait for exactly one of text, gone, url, change or idle.');
  }
  const isMeant = url ? addressMatcher(url) : undefined;
  const { session, page } = await browsers.tabOf(browserId, tab, use);
  const matches = isMeant && ((address: string) => isMeant(session.hidden.redact(address, address)));
  const mark = browsers.reader.mark(session, page, use?.part);
  const timeout = Math.max(100, timeoutMs);
  const until = performance.now() + timeout;
  const msLeft = () => until - performance.now();

  const wait = async (): Promise<boolean> => {
    if (matches) {
      const stopped = new Promise<false>((resolve) =>
        signal.addEventListener('abort', () => resolve(false), { once: true }),
      );
      const moved = page.waitForURL(({ href }) => matches(href), { timeout, waitUntil: 'commit' });
      return matches(page.url()) || (await Promise.race([succeeds(moved), stopped]));
    }
    if (change) return changes(page, { ms: timeout, attributes: false }, signal);
    // What the agent did right before may only be about to ask for something.
    if (idle) await sleep(Math.min(quietMs, msLeft()));
    const holds = idle
      ? () => (session.logs.get(page)?.quietMs ?? 0) >= quietMs
      : async () => (await showsText(browsers, session, page, text || gone)) === Boolean(text);
    while (!(await holds())) {
      if (signal.aborted || msLeft() <= restMs) return false;
      await sleep(restMs);
      if (!idle) await changes(page, { ms: Math.min(lookMs, msLeft()), attributes: true }, signal);
    }
    return true;
  };
  const met = await wait();
  // Nobody hears of it any more, so what changed stays news for the agent's next look.
  signal.throwIfAborted();
  return { ...(await browsers.reader.review(session, page, mark, full)), met };
}

/**
 * Whether the page, or a frame in it, shows the text to the agent; nothing while the page can't be read. What is hidden from
 * the agent counts as not there, or it could guess that letter by letter.
 */
async function showsText(
  browsers: BrowserManager,
  session: BrowserSession,
  page: Page,
  text: string,
): Promise<boolean | undefined> {
  const view = session.viewOf(page);
  const shown = pageScript((textOf: typeof shownText) => {
    if (!document.body && document.readyState === 'loading') throw new Error('The page is still to come.');
    return textOf(document);
  }, shownText);
  const shows = async (frame: Frame) => {
    const wasOpen = view.isOpen(pathOf(frame));
    const read = await answerWithin(answerMs, frame.evaluate<string>(shown)).catch(() => undefined);
    if (read === undefined) return undefined;
    return wasOpen && view.text(read, pathOf(frame)).toLowerCase().includes(text.toLowerCase());
  };
  const look = async () => {
    const [inPage, ...inFrames] = await Promise.all(page.frames().map(shows));
    return inFrames.includes(true) || inPage;
  };
  const found = await look();
  if (!found) return found;
  await browsers.refreshHidden(session, page);
  return look();
}

/** Whether anything changed in time. A page that moves on takes the wait with it, and that is a change. */
async function changes(page: Page, wish: { ms: number; attributes: boolean }, signal: AbortSignal): Promise<boolean> {
  const id = ++lastId;
  const stop = () => void page.evaluate(pageScript(stopWaiting, id)).catch(() => {});
  signal.addEventListener('abort', stop, { once: true });
  try {
    return await page.evaluate<boolean>(pageScript(waitForChange, { ...wish, id }));
  } catch (error) {
    if (!movedOn.test(errorText(error)) || page.isClosed()) throw actionError(error);
    return true;
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}
