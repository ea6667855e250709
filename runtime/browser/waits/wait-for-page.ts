import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { addressMatcher } from '../../../common/browser/address-matcher.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { shownText } from '../../../common/in-page/shown-text.ts';
import { stopWaiting, waitForText } from '../../../common/in-page/wait-for-text.ts';
import type { BrowserManager } from '../browser-manager.ts';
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
let lastId = 0;

/** Waits in the page itself, and gives what has changed there since. */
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
  const mark = browsers.reader.mark(session, page);
  const timeout = Math.max(100, timeoutMs);
  const stopped = new Promise<false>((resolve) =>
    signal.addEventListener('abort', () => resolve(false), { once: true }),
  );

  const wait = async (): Promise<boolean> => {
    if (matches) {
      const moved = page.waitForURL(({ href }) => matches(href), { timeout, waitUntil: 'commit' });
      return matches(page.url()) || (await Promise.race([succeeds(moved), stopped]));
    }
    if (idle) return Promise.race([succeeds(page.waitForLoadState('networkidle', { timeout })), stopped]);
    const isHidden = () => hidesText(browsers, session, page, text || gone);
    if (gone && (await isHidden())) return true;
    const until = performance.now() + timeout;
    const isMet = await waitInPage(page, { text, gone }, timeout, signal);
    if (!isMet || !text || !(await isHidden())) return isMet;
    await Promise.race([sleep(until - performance.now()), stopped]);
    return false;
  };
  const met = await wait();
  // Nobody hears of it any more, so what changed stays news for the agent's next look.
  signal.throwIfAborted();
  return { ...(await browsers.reader.review(session, page, mark, full)), met };
}

/** Whether the page shows the text only in what is hidden from the agent, who could guess it letter by letter. */
async function hidesText(
  browsers: BrowserManager,
  session: BrowserSession,
  page: Page,
  text: string,
): Promise<boolean> {
  const wanted = text.toLowerCase();
  if (!wanted) return false;
  await browsers.refreshHidden(session, page);
  const read = pageScript((textOf: typeof shownText) => textOf(document), shownText);
  const shown = await page.evaluate<string>(read).catch(() => '');
  const isIn = (whole: string) => whole.toLowerCase().includes(wanted);
  return isIn(shown) && !isIn(session.hidden.redact(shown, page.url()));
}

/** A page that moves on takes the wait with it: that is a change, and a text is looked for again in the next one. */
async function waitInPage(
  page: Page,
  wanted: { text: string; gone: string },
  timeoutMs: number,
  signal: AbortSignal,
): Promise<boolean> {
  const id = ++lastId;
  const stop = () => void page.evaluate(pageScript(stopWaiting, id)).catch(() => {});
  signal.addEventListener('abort', stop, { once: true });
  const deadline = performance.now() + timeoutMs;
  try {
    for (;;) {
      const ms = Math.round(deadline - performance.now());
      if (ms <= 0 || signal.aborted) return false;
      try {
        return await page.evaluate<boolean>(pageScript(waitForText, { ...wanted, ms, id }, shownText));
      } catch (error) {
        if (!movedOn.test(errorText(error)) || page.isClosed()) throw actionError(error);
        if (!wanted.text && !wanted.gone) return true;
        await page.waitForLoadState('domcontentloaded', { timeout: ms }).catch(() => {});
      }
    }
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
