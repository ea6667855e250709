import { readShellAddress, shellAddress, shellPatterns } from '../../../common/desktop/shell-addresses.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isPlainObject } from '../../../common/json.ts';
import { answerRequest } from '../chromium/answer-requests.ts';
import { AppPage, type PageScripts } from '../chromium/app-page.ts';
import type { BrowserPipe } from '../chromium/browser-pipe.ts';
import { startChromium } from '../chromium/start-chromium.ts';
import { Tab } from '../chromium/tab.ts';
import type { WindowOptions } from '../shell.ts';
import { BrowserWindows } from '../x11/browser-windows.ts';
import { Desk } from '../x11/desk.ts';
import { Frame } from '../x11/frame.ts';
import { colorNumber, LinuxWindow } from './linux-window.ts';
import { trayPictures } from './services/tray/tray-pictures.ts';

const appOrigin = new URL(shellAddress('app', 'app')).origin;
const defaultPlace = { x: 80, y: 60, width: 1280, height: 800 };
const nowhere = { x: 0, y: 0, width: 1, height: 1 };

interface Options {
  chromium: string;
  profile: string;
  display: string;
  env: NodeJS.ProcessEnv;
  scripts: PageScripts;
  /** The browser is there until then. */
  onBrowser(ended: Promise<void>): void;
}

/** Opens the app's window: the frame is ours, what it shows is the browser's. */
export async function openLinuxWindow(options: Options, wanted: WindowOptions): Promise<LinuxWindow> {
  const desk = await Desk.connect(options.display);
  const attic = await Frame.open(desk, { ...wanted, place: nowhere, background: 0, isHandle: () => false });
  const place = wanted.bounds ?? defaultPlace;
  const caught = new BrowserWindows(desk, attic.id, () => browser.pid);
  const size = `--window-size=${place.width},${place.height}`;
  const browser = startChromium({
    program: options.chromium,
    profile: options.profile,
    env: options.env,
    args: ['--app=data:text/html,', '--ozone-platform=x11', '--block-new-web-contents', size],
  });
  options.onBrowser(browser.ended);
  let top: unknown;
  await guardRequests(browser, wanted, (frame) => frame === top);
  const tab = await firstTab(browser);
  top = tab.targetId;
  tab.on('Page.windowOpen', ({ url }) => wanted.refused(String(url)));
  const page = await AppPage.prepare(tab, { bridge: wanted.bridge, scripts: options.scripts, origin: appOrigin });
  const background = colorNumber(wanted.background);
  const frame = await Frame.open(desk, { ...wanted, place, background, isHandle: () => page.isOnHandle });
  // A window without a picture is a window all the same.
  await trayPictures(wanted.icon).then(
    (icons) => frame.setIcons(icons),
    () => {},
  );
  const view = await frame.adopt(await caught.next(), { x: 0, y: 0, width: place.width, height: place.height });
  page.onLoad((what) => {
    if (what === 'done') void cutBars(tab, (bars) => view.setPlace(fill(frame), bars));
  });
  const window = new LinuxWindow(page, frame, view, () => {
    caught.stop();
    void browser.close().then(() => desk.close());
  });
  void browser.ended.then(() => window.destroy());
  return window;
}

const fill = ({ place: { width, height } }: Frame) => ({ x: 0, y: 0, width, height });

/** Chromium shows an address bar above a page that is not where its window began. */
async function cutBars(tab: Tab, cut: (bars: number) => Promise<void>): Promise<void> {
  const { result } = await tab.call('Runtime.evaluate', { expression: 'outerHeight - innerHeight' });
  const bars = isPlainObject(result) ? Number(result.value) : 0;
  await cut(Math.max(bars, 0));
}

async function firstTab(browser: BrowserPipe): Promise<Tab> {
  return new Promise((resolve, reject) => {
    const stop = browser.on('Target.targetCreated', ({ targetInfo }) => {
      if (!isPlainObject(targetInfo) || targetInfo.type !== 'page') return;
      stop();
      Tab.attach(browser, String(targetInfo.targetId)).then(resolve, reject);
    });
    browser.call('Target.setDiscoverTargets', { discover: true }).catch(reject);
  });
}

/** Holds every request for one of our own addresses, and every page that a frame would open. */
async function guardRequests(
  browser: BrowserPipe,
  { serve, mayOpen, refused }: WindowOptions,
  isTop: (frame: unknown) => boolean,
): Promise<void> {
  browser.on('Fetch.requestPaused', (paused, session) => {
    if (session) return;
    const url = isPlainObject(paused.request) ? String(paused.request.url) : '';
    const isDocument = paused.resourceType === 'Document';
    const frame = isTop(paused.frameId) ? 'top' : 'inner';
    if (isDocument && !mayOpen(url, frame)) {
      if (frame === 'top') refused(url);
      void browser.call('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Aborted' }).catch(() => {});
    } else if (readShellAddress(url)) void answerRequest(browser, paused, serve);
    else void browser.call('Fetch.continueRequest', { requestId: paused.requestId }).catch(() => {});
  });
  const documents: JsonObject = { urlPattern: 'http*', resourceType: 'Document' };
  await browser.call('Fetch.enable', { patterns: [...shellPatterns.map((urlPattern) => ({ urlPattern })), documents] });
}
