import { asObject, asText, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import { Tab } from '../../chromium/tab.ts';
import type { SignIn } from '../../web-tabs.ts';

const binding = 'tamselTell';

/**
 * Told as lists, of which the first item is the event's name. A proxy that wants a sign-in is left to the browser; a site
 * that does so within the page of another one gets none, since the person could not tell who asks.
 */
const listeners = `const tell = (...told) => ${binding}(JSON.stringify(told));
  const everywhere = { urls: ['<all_urls>'] };
  var signIns = new Map();
  const isOfPage = async (tabId, url) => new URL((await chrome.tabs.get(tabId)).url).origin === new URL(url).origin;
  chrome.webRequest.onAuthRequired.addListener(async ({ requestId: request, tabId, type, url, realm, isProxy }, answer) => {
    if (isProxy) return void answer();
    signIns.set(request, answer);
    const isAsked = type === 'main_frame' || (await isOfPage(tabId, url).catch(() => false));
    if (isAsked && signIns.has(request)) tell('onSignIn', tabId, { request, url, realm });
    else if (signIns.delete(request)) answer({ cancel: true });
  }, everywhere, ['asyncBlocking']);
  chrome.webRequest.onErrorOccurred.addListener(({ requestId, tabId }) => {
    if (signIns.delete(requestId)) tell('onSignInDropped', tabId, requestId);
  }, everywhere);
  for (const name of ['onCreated', 'onUpdated', 'onRemoved'])
    chrome.tabs[name].addListener((...args) => tell(name, ...args));
  chrome.runtime.onMessage.addListener((told, { tab }) =>
    told === 'zoom' ? tell('onZoom', tab.id) : tell('onMenu', tab.id, told));
  devicePixelRatio`;

export type HomeEvent = (name: string, args: unknown[]) => void;

/** A page of our own in the browser, with the rights of an extension. The browser's tools know less of its tabs. */
export class HomePage {
  /** How many of the screen's pixels make a point of a page. */
  pixels = 1;

  /** The browser's first page becomes ours. */
  static async open(pipe: BrowserPipe, extension: string, hear: HomeEvent): Promise<HomePage> {
    const { id } = await pipe.call('Extensions.loadUnpacked', { path: extension });
    const { targetInfos } = await pipe.call('Target.getTargets');
    const first = (targetInfos as JsonObject[]).find(({ type }) => type === 'page');
    const home = new HomePage(await Tab.attach(pipe, asText(first?.targetId)), `chrome-extension://${id}/home.html`);
    await home.#listen(hear);
    return home;
  }

  private constructor(
    private readonly page: Tab,
    private readonly address: string,
  ) {}

  /** One of the calls that extensions have. */
  ask(method: string, ...given: unknown[]): Promise<unknown> {
    return this.#run(`chrome.${method}(${given.map((one) => JSON.stringify(one)).join()})`);
  }

  /** Without a sign-in, the server shows what it has for strangers. */
  async answerSignIn(request: string, signIn?: SignIn): Promise<void> {
    const answer = signIn ? { authCredentials: signIn } : { cancel: true };
    const id = JSON.stringify(request);
    await this.#run(`{ signIns.get(${id})?.(${JSON.stringify(answer)}); signIns.delete(${id}); }`);
  }

  async #run(expression: string): Promise<unknown> {
    const options = { awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.page.call('Runtime.evaluate', { expression, ...options });
    if (exceptionDetails) throw new Error(asText(asObject(asObject(exceptionDetails).exception).description));
    return asObject(result).value;
  }

  async #listen(hear: HomeEvent): Promise<void> {
    const { page } = this;
    page.on('Runtime.bindingCalled', ({ payload }) => {
      const [name, ...args] = tryParseJson(asText(payload)) as [string, ...unknown[]];
      hear(name, args);
    });
    // Without it the browser would answer nothing any more.
    page.on('Inspector.targetCrashed', () => void this.#load().catch(() => page.browser.close()));
    await Promise.all(['Page', 'Inspector', 'Runtime'].map((domain) => page.call(`${domain}.enable`)));
    await page.call('Runtime.addBinding', { name: binding });
    await this.#load();
  }

  async #load(): Promise<void> {
    const { page } = this;
    const loaded = new Promise<void>((resolve) => {
      const stop = page.on('Page.loadEventFired', () => {
        stop();
        resolve();
      });
    });
    await page.call('Page.navigate', { url: this.address });
    await loaded;
    const { result } = await page.call('Runtime.evaluate', { expression: listeners });
    this.pixels = Number(asObject(result).value) || 1;
  }
}
