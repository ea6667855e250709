import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { publicDocumentStore } from '../../common/feedback/receiver.ts';
import { findHeadlessShell } from '../../scripts/find-chromium.ts';
import { launchChromium } from '../support/launch-chromium.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

export const desktopWindow = { viewport: { width: 1280, height: 800 } };
export const phoneScreen = { viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true };

/** Both sizes in both themes. */
export const screens = Object.entries({ desktop: desktopWindow, phone: phoneScreen }).flatMap(([size, device]) =>
  (['light', 'dark'] as const).map((colorScheme): { name: string; screen: BrowserContextOptions } => ({
    name: `${size}, ${colorScheme}`,
    screen: { ...device, colorScheme },
  })),
);

/** What Chromium says by itself while a runtime is away. It also says so when the maker's mailbox refuses a letter. */
const runtimeAway = /net::ERR_|^WebSocket (connection to|is already in CLOS)/;

/** A browser serves all files of a test worker, and ends with it. */
const browsers: { whole?: Promise<Browser>; light?: Promise<Browser> } = {};

/** The light one crashes on pages that have a service worker. */
function browserFor({ serviceWorkers }: BrowserContextOptions): Promise<Browser> {
  if (serviceWorkers === 'allow') return (browsers.whole ??= launchChromium());
  return (browsers.light ??= launchChromium(findHeadlessShell()));
}

/**
 * A browser profile of its own, closed when the test ends. The test fails when one of its pages throws, logs an
 * error, misses a file or breaks the content policy.
 */
export async function newProfile(
  options: BrowserContextOptions = desktopWindow,
  browser?: Browser,
): Promise<BrowserContext> {
  const profile = await (browser ?? (await browserFor(options))).newContext({ serviceWorkers: 'block', ...options });
  // On a busy machine, a large upload or a strip of 500 tabs takes more than Playwright's half a minute.
  profile.setDefaultTimeout(60_000);
  const problems: string[] = [];
  profile.on('weberror', (failure) => {
    const { name, message, stack } = failure.error();
    problems.push(stack || `${name}: ${message} on ${failure.page()?.url()}`);
  });
  profile.on('console', (line) => {
    const isAnswer = line.location().url.startsWith(publicDocumentStore);
    if (line.type() === 'error' && !isAnswer && !runtimeAway.test(line.text())) {
      problems.push(`${line.text()} ${line.location().url}`);
    }
  });
  await profile.addInitScript(() => {
    // Fetching every area ahead costs more than most tests do.
    Object.defineProperty(navigator, 'connection', { value: { saveData: true }, configurable: true });
    addEventListener('securitypolicyviolation', (event) =>
      console.error('policy', event.violatedDirective, event.blockedURI),
    );
  });
  onTestFinished(async () => {
    await profile.close();
    expect(problems).toEqual([]);
  });
  return profile;
}

/** The address that `npm start` prints, leading to a route such as "/chat/<id>" when one is given. */
export function signInAddress({ url, token }: Pick<RuntimeProcess, 'url' | 'token'>, route?: string): string {
  return `${url}/#${route ? `${route}?` : ''}token=${token}`;
}

/** The runtime's page, signed in as the person. */
export async function openPage(
  runtime: Pick<RuntimeProcess, 'url' | 'token'>,
  { route, profile }: { route?: string; profile?: BrowserContext } = {},
): Promise<Page> {
  const page = await (profile ?? (await newProfile())).newPage();
  await page.goto(signInAddress(runtime, route));
  return page;
}

/** What the browser proves itself with, once it has a key in place of the token that the runtime printed. */
export async function ownKey(page: Page): Promise<string | null> {
  const key = () => page.evaluate(() => localStorage.getItem('ot.key'));
  await expect.poll(key).toBeTruthy();
  return key();
}

/** One key after the other, each when the page has drawn the one before. */
export async function pressKeys(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) {
    await page.keyboard.press(key);
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
}

export function focusedName(page: Page): Promise<string | undefined> {
  return page.evaluate(() => {
    const focused = document.activeElement;
    const label = focused instanceof HTMLInputElement ? focused.labels?.[0] : undefined;
    return focused?.ariaLabel ?? (label ?? focused)?.textContent;
  });
}
