import { mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { BrowserContext, Page } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import { clamp } from '../../../common/clamp.ts';
import { asObject, tryParseJson } from '../../../common/json.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { BrowserProgram } from '../../../machine/processes/find-browser.ts';
import type { Outside } from '../../outside/outside.ts';
import { registerReadThings } from '../reading/as-read.ts';
import { registerSecretFields } from '../reading/secret-fields.ts';

const size = { width: 1280, height: 860 };
const away = -32_000;
const shownAt = 40;
const leastSide = 400;
const screenMs = 1000;
/** Chromium's word for it in a profile. */
const never = 2;

/** Where an agent's window is while nobody wants to see it. */
export interface WindowPlace {
  show(shown: boolean): Promise<void>;
}

interface OpenedWindow {
  context: BrowserContext;
  place: WindowPlace;
}

/**
 * Opens the agent's window out of the person's way. Window managers on Linux bring a window back that stands off the
 * screen, so there it is minimised. Without a screen there is no window at all.
 */
export async function openWindow(
  { path }: BrowserProgram,
  profile: string,
  { env, home }: Outside,
): Promise<OpenedWindow> {
  const isLinux = !['win32', 'darwin'].includes(process.platform);
  const headless = isLinux && !env.DISPLAY && !env.WAYLAND_DISPLAY;
  const { chromium, selectors } = await import('playwright-core');
  await registerSecretFields(selectors);
  await registerReadThings(selectors);
  forbidPreloading(profile);
  // What the last runtime left there when it was killed.
  const arriving = join(profile, 'arriving-downloads');
  rmSync(arriving, { recursive: true, force: true });
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: path,
    headless,
    // The page takes the size of its window; without a window it needs one of its own.
    viewport: headless ? size : null,
    acceptDownloads: true,
    // Beside the workspace: the system's temporary folder may be memory.
    downloadsPath: arriving,
    // The runtime closes its browsers itself; the driver would end the whole process.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    ignoreDefaultArgs: ['--disable-popup-blocking'],
    // Chromium refuses to run as root with its sandbox on.
    chromiumSandbox: process.getuid?.() !== 0,
    // Without a language with UTF-8, a download loses its name.
    env: { ...(env as Record<string, string>), HOME: env.HOME ?? home, LANG: env.LANG ?? 'C.UTF-8' },
    args: [
      '--no-first-run',
      '--no-default-browser-check',
      `--window-position=${isLinux ? '40,40' : `${away},${away}`}`,
      `--window-size=${size.width},${size.height}`,
    ],
  });
  if (isLinux) {
    context.on('page', (page) => void keepPainting(page));
    for (const page of context.pages()) void keepPainting(page);
  }
  const place = headless ? { show: () => Promise.resolve() } : realWindow(context, isLinux);
  try {
    await place.show(false);
  } catch (error) {
    await context.close().catch(() => {});
    throw error;
  }
  return { context, place };
}

/** A page that was loaded ahead is shown without a request that the site guard could hold. */
function forbidPreloading(profile: string): void {
  const path = join(profile, 'Default', 'Preferences');
  const preferences = asObject(tryParseJson(attempt(() => readFileSync(path, 'utf8')) ?? ''));
  const net = asObject(preferences.net);
  if (net.network_prediction_options === never) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileAtomic(path, JSON.stringify({ ...preferences, net: { ...net, network_prediction_options: never } }));
}

/**
 * A page that nobody sees, in a minimised window or behind another tab, paints once a second, which makes each click take
 * long, unless somebody takes pictures of it.
 */
async function keepPainting(page: Page): Promise<void> {
  try {
    const devtools = await page.context().newCDPSession(page);
    devtools.on('Page.screencastFrame', ({ sessionId }) => {
      devtools.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
    });
    const smallest = { format: 'jpeg', quality: 1, maxWidth: 16, maxHeight: 16, everyNthFrame: 1000 } as const;
    await devtools.send('Page.startScreencast', smallest);
  } catch {
    // The page is gone.
  }
}

/** With all its edges in view. A page may say anything of the screen, or nothing. */
async function sizeOnScreen(page: Page): Promise<typeof size> {
  const screen = page.evaluate<unknown>('[screen.availWidth, screen.availHeight]');
  const room = await answerWithin(screenMs, screen).catch(() => undefined);
  const [across, down] = Array.isArray(room) ? room.map((side) => Math.floor(side) - 2 * shownAt) : [];
  return {
    width: clamp(across || size.width, leastSide, size.width),
    height: clamp(down || size.height, leastSide, size.height),
  };
}

/** Pages may open windows of their own. */
function realWindow(context: BrowserContext, minimises: boolean): WindowPlace {
  const place = async (page: Page, shown: boolean, placed: Set<number>) => {
    const devtools = await context.newCDPSession(page);
    try {
      const { windowId } = await devtools.send('Browser.getWindowForTarget');
      if (placed.has(windowId)) return;
      placed.add(windowId);
      const move = (bounds: object) => devtools.send('Browser.setWindowBounds', { windowId, bounds });
      if (minimises) await move({ windowState: shown ? 'normal' : 'minimized' });
      const corner = shown ? shownAt : away;
      if (shown || !minimises) await move({ left: corner, top: corner, ...(shown ? await sizeOnScreen(page) : size) });
    } finally {
      await devtools.detach().catch(() => {});
    }
  };
  return {
    async show(shown) {
      const placed = new Set<number>();
      for (const page of context.pages()) await place(page, shown, placed);
    },
  };
}
