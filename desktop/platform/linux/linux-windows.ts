import { readShellAddress, shellAddress, shellPatterns } from '../../../common/desktop/shell-addresses.ts';
import { asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { answerRequest } from '../chromium/answer-requests.ts';
import { AppPage, type PageScripts } from '../chromium/app-page.ts';
import type { BrowserPipe } from '../chromium/browser-pipe.ts';
import { Tab } from '../chromium/tab.ts';
import type { WindowOptions } from '../shell.ts';
import { Frame } from '../x11/frame.ts';
import { colorNumber, LinuxWindow } from './linux-window.ts';
import { trayPictures } from './services/tray/tray-pictures.ts';
import type { WindowBrowser } from './window-browser.ts';

const appOrigin = new URL(shellAddress('app', 'app')).origin;
const defaultPlace = { x: 80, y: 60, width: 1280, height: 800 };

/** Opens the app's window: the frame is ours, what it shows is the browser's. */
export async function openLinuxWindow(
  browser: WindowBrowser,
  wanted: WindowOptions,
  scripts: PageScripts,
): Promise<LinuxWindow> {
  const { ended } = browser.pipe;
  const died = ended.then(() => Promise.reject(new Error('The browser ended before its window was there.')));
  const parts = Promise.all([preparePage(browser.pipe, wanted, scripts), openFrame(browser, wanted)]);
  const [shown, { frame, view }] = await Promise.race([parts, died]);
  const { page } = shown;
  page.onHandle((isOnHandle) => frame.setOnHandle(isOnHandle));
  page.onLoad((what) => {
    const show = (bars?: number) => view.setPlace(fill(frame), bars);
    if (what === 'done') cutBars(shown.tab, show).catch(() => show().catch(() => {}));
  });
  const window = new LinuxWindow(page, frame, view, () => void browser.close());
  void ended.then(() => window.destroy());
  return window;
}

async function preparePage(pipe: BrowserPipe, wanted: WindowOptions, scripts: PageScripts) {
  let top: unknown;
  const [tab] = await Promise.all([firstTab(pipe), guardRequests(pipe, wanted, (frame) => frame === top)]);
  top = tab.targetId;
  keepToOneWindow(pipe, tab, wanted.refused);
  keepAtHome(tab, wanted.mayOpen);
  return { tab, page: await AppPage.prepare(tab, { desktopApi: wanted.desktopApi, scripts, origin: appOrigin }) };
}

async function openFrame({ desk, windows }: WindowBrowser, wanted: WindowOptions) {
  const { bounds: place = defaultPlace, icon } = wanted;
  const frame = await Frame.open(desk, { ...wanted, place, background: colorNumber(wanted.background) });
  windows.onDialog = (dialog) => frame.putBelow(dialog);
  // A window without a picture is a window all the same.
  await trayPictures(icon).then(
    (icons) => frame.setIcons(icons),
    () => {},
  );
  // Beside the frame until its page is there: an empty browser is white, and the frame has the colour of the theme.
  const view = await frame.adopt(await windows.first, { ...place, x: place.width, y: 0 });
  return { frame, view };
}

const fill = ({ place: { width, height } }: Frame) => ({ x: 0, y: 0, width, height });

/** Once the page is drawn in the person's theme; where nothing is drawn, soon. */
const measureBars = `new Promise((resolve) => {
  const measure = () => resolve(outerHeight - innerHeight);
  requestAnimationFrame(() => requestAnimationFrame(measure));
  setTimeout(measure, 300);
})`;

/** Chromium shows an address bar above a page that is not where its window began. */
async function cutBars(tab: Tab, cut: (bars: number) => Promise<void>): Promise<void> {
  const { result } = await tab.call('Runtime.evaluate', { expression: measureBars, awaitPromise: true });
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

/** What a link or a page would open beside the app's window is closed at once, and handed to `refused`. */
function keepToOneWindow(browser: BrowserPipe, tab: Tab, refused: WindowOptions['refused']): void {
  browser.on('Target.targetCreated', ({ targetInfo }) => {
    const { type, targetId } = asObject(targetInfo);
    if (type === 'page' && targetId !== tab.targetId)
      void browser.call('Target.closeTarget', { targetId }).catch(() => {});
  });
  tab.on('Page.windowOpen', ({ url }) => refused(String(url)));
  tab.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
    if (disposition === 'newTab' || disposition === 'newWindow') refused(String(url));
  });
}

/** Not every address is a request that could be held: from a page of any other kind the window comes back. */
function keepAtHome(tab: Tab, mayOpen: WindowOptions['mayOpen']): void {
  let home: string | undefined;
  tab.on('Page.frameNavigated', ({ frame }) => {
    const { parentId, url, unreachableUrl } = asObject(frame);
    if (parentId || unreachableUrl) return;
    if (mayOpen(String(url), 'top')) home = String(url);
    else if (home) void tab.call('Page.navigate', { url: home }).catch(() => {});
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
