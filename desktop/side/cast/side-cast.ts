import type { InputCommand } from '../../../common/browser/input-commands.ts';
import { requireOnSite, type ShownSite } from '../../../common/browser/shown-site.ts';
import { errorText, OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { type PageMove, pageMoves } from '../../../common/records/live-view.ts';
import { isWebTabId } from '../../../common/records/side-tabs.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { webUrl } from '../../../common/web-address.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { PersonTabs } from '../../tabs/person-tabs.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { SideTab } from '../session/side-tab.ts';
import type { SideBrowser } from '../side-browser.ts';
import { untilAnswered } from '../waits/until-answered.ts';
import { TabCast } from './tab-cast.ts';

const methods: unknown[] = ['Input.dispatchMouseEvent', 'Input.dispatchKeyEvent', 'Input.insertText'];
const mostCommands = 8;
const longestParams = 8192;

interface Parts {
  side: Pick<SideBrowser, 'watched' | 'personUsed' | 'guestUses'>;
  tabs(): PersonTabs | undefined;
  /** To the runtime, while somebody hears it. */
  send(update: JsonObject): void;
  timers?: Timers;
}

const ok = { ok: true };
const asksText = 'The page shows a dialog – answer it first.';

/** The websites in the window, as people on other devices watch and steer them. What they do there counts as the person's. */
export class SideCast {
  readonly #casts = new Map<string, { cast: TabCast; started: Promise<void>; idle?: unknown }>();
  readonly #timers: Timers;

  constructor(private readonly parts: Parts) {
    this.#timers = parts.timers ?? unrefTimers;
  }

  /** Somebody elsewhere looks at the tab. */
  watched(id: string): boolean {
    return this.#casts.has(id);
  }

  /** Starts the pictures of a tab, or keeps them coming. */
  async cast(request: JsonObject): Promise<JsonObject> {
    const id = readTab(request);
    const view = readView(request);
    if (request.on !== true) {
      this.#stop(id);
      this.parts.tabs()?.release(id);
      return ok;
    }
    const tab = this.#tab(id);
    if (this.#casts.get(id)?.cast.tab !== tab) this.#start(id, tab);
    this.parts.tabs()?.resize(id, view);
    this.#renew(id);
    const running = this.#casts.get(id);
    await running?.started.catch((error: unknown) => {
      this.#stop(id);
      throwUnavailable(
        firstChars(firstLine(errorText(error)), 200) || 'The live picture could not start for this tab.',
      );
    });
    if (running?.cast.problem) throwUnavailable(running.cast.problem);
    return { ...ok, page: running?.cast.page };
  }

  async input(request: JsonObject): Promise<JsonObject> {
    const id = readTab(request);
    const commands = readCommands(request);
    const site = readSite(request);
    const tab = this.#tab(id);
    await requireHere(tab, site);
    if (tab.dialog) throwUnavailable(asksText);
    // First, so that an agent at work there lets go.
    await this.#noteUse(tab, commands.some(begins), site);
    this.#renew(id);
    await tab.holdPicking(true);
    try {
      for (const { method, params } of commands) {
        tab.watcherAt = Date.now();
        if (site !== undefined) await requireOwnFrames(tab.cdp, { method, params }, site);
        await requireHere(tab, site);
        await untilAnswered(tab, tab.cdp.send(method, params));
      }
    } catch (error) {
      if (error instanceof OstrelError) throw error;
      throwUnavailable('The page did not take that input. Try again.');
    } finally {
      tab.watcherAt = Date.now();
      await tab.holdPicking(false);
    }
    if (commands.some(ends)) void this.#casts.get(id)?.cast.noteInput();
    return ok;
  }

  async nav(request: JsonObject): Promise<JsonObject> {
    const tab = this.#tab(readTab(request));
    const to = readNavigation(request);
    const site = readSite(request);
    await requireHere(tab, site);
    if ('url' in to) requireOnSite(to.url, site);
    await this.#noteUse(tab, true, site);
    await this.#go(tab, to, site);
    return ok;
  }

  /** The runtime is gone, and with it whoever watched. */
  stopAll(): void {
    for (const id of [...this.#casts.keys()]) {
      this.#stop(id);
      this.parts.tabs()?.release(id);
    }
  }

  #tab(id: string): SideTab {
    const tab = this.parts.side.watched(id);
    if (tab) return tab;
    this.#stop(id);
    throw new OstrelError('not_found', 'This tab is not open on its PC any more.');
  }

  #start(id: string, tab: SideTab): void {
    this.#stop(id);
    const cast = new TabCast(tab, this.parts.send, () => this.parts.tabs()?.download(id));
    this.#casts.set(id, { cast, started: cast.start() });
  }

  #stop(id: string): void {
    const running = this.#casts.get(id);
    if (!running) return;
    this.#casts.delete(id);
    this.#timers.clear(running.idle);
    running.cast.stop();
  }

  /** Nobody asks any more when their device is gone. */
  #renew(id: string): void {
    const running = this.#casts.get(id);
    if (!running) return;
    this.#timers.clear(running.idle);
    running.idle = this.#timers.set(() => {
      this.#stop(id);
      this.parts.tabs()?.release(id);
    }, minuteMs);
  }

  async #noteUse(tab: SideTab, acts: boolean, site: ShownSite): Promise<void> {
    tab.personAt = Date.now();
    if (!acts) return;
    if (site === undefined) this.parts.side.personUsed(tab.id);
    else await this.parts.side.guestUses(tab, site);
    this.parts.tabs()?.keep(tab.id);
  }

  async #go(tab: SideTab, to: Navigation, site: ShownSite): Promise<void> {
    const { cdp } = tab;
    if ('dialog' in to) {
      if (!tab.dialog) return;
      await cdp.send('Page.handleJavaScriptDialog', { accept: to.dialog === 'accept' });
      tab.dialog = undefined;
      return;
    }
    if (tab.dialog) throwUnavailable(asksText);
    if ('url' in to) {
      const answer = await untilAnswered(tab, cdp.send('Page.navigate', { url: to.url }));
      const failure = asText(answer?.errorText);
      // A download leaves the page as it is.
      if (failure && failure !== 'net::ERR_ABORTED') throwUnavailable(`The page could not be loaded (${failure}).`);
    } else if (to.action === 'reload') await untilAnswered(tab, cdp.send('Page.reload'));
    else {
      const { currentIndex, entries } = await cdp.send('Page.getNavigationHistory');
      const entry = asObjects(entries)[(asNumber(currentIndex) ?? 0) + (to.action === 'back' ? -1 : 1)];
      // The browser may still have that page, and asks nobody before it shows it again.
      if (entry) requireOnSite(asText(entry.url), site);
      if (entry) await untilAnswered(tab, cdp.send('Page.navigateToHistoryEntry', { entryId: entry.id }));
    }
  }
}

/** The page itself tells before the tab does that it has come elsewhere. */
async function requireHere({ cdp }: SideTab, site: ShownSite): Promise<void> {
  if (site === undefined) return;
  await cdp.ready();
  requireOnSite(cdp.mainUrl, site);
}

function begins({ method, params: { type } }: InputCommand): boolean {
  if (method === 'Input.insertText') return true;
  return method === 'Input.dispatchKeyEvent' ? type !== 'keyUp' : type === 'mousePressed';
}

function ends({ method, params: { type } }: InputCommand): boolean {
  return method === 'Input.insertText' || type === 'mouseReleased' || type === 'keyUp';
}

interface ViewSize {
  width: number;
  height: number;
}

type Navigation = { url: string } | { action: PageMove } | { dialog: 'accept' | 'dismiss' };

function readTab({ tab }: JsonObject): string {
  return isWebTabId(tab) ? tab : refuse('tab');
}

/** The only site that whoever asks may see and use; nothing for the owner. */
function readSite({ site }: JsonObject): ShownSite {
  return site === undefined || typeof site === 'string' ? site : refuse('site');
}

function readView({ view }: JsonObject): ViewSize | undefined {
  if (view === undefined || view === null) return undefined;
  const isSide = (side: unknown) => Number.isInteger(side) && Number(side) >= 200 && Number(side) <= 4096;
  const isView = isPlainObject(view) && Object.keys(view).length === 2 && isSide(view.width) && isSide(view.height);
  return isView ? (view as unknown as ViewSize) : refuse('view');
}

function readCommands({ commands }: JsonObject): InputCommand[] {
  if (!Array.isArray(commands) || commands.length < 1 || commands.length > mostCommands) refuse('commands');
  for (const command of commands) {
    if (!isPlainObject(command)) refuse('command');
    const { method, params } = command;
    if (!methods.includes(method)) refuse('method');
    if (!isPlainObject(params) || JSON.stringify(params).length > longestParams) refuse('params');
  }
  return commands;
}

function readNavigation({ url, action, dialog }: JsonObject): Navigation {
  const given = [url, action, dialog].filter((one) => one !== undefined && one !== null);
  if (given.length !== 1) refuse('url, action or dialog');
  if (dialog) return dialog === 'accept' || dialog === 'dismiss' ? { dialog } : refuse('dialog');
  if (action) return { action: pageMoves.find((known) => known === action) ?? refuse('action') };
  if (typeof url !== 'string') refuse('url');
  try {
    return { url: new URL(webUrl(url)).href };
  } catch (error) {
    throwBadRequest(error instanceof TypeError ? 'Use an HTTP or HTTPS address.' : errorText(error));
  }
}

function refuse(what: string): never {
  throwBadRequest(`Invalid side view request (${what}).`);
}

/** Fails where a press or a key would go to a frame of another site, which the page may have brought along. */
async function requireOwnFrames(page: DevtoolsSession, { method, params }: InputCommand, site: string): Promise<void> {
  if (['mouseMoved', 'mouseReleased', 'keyUp'].includes(asText(params.type))) return;
  const frames = page.all().flatMap((session) => session.worlds.frames.map((id) => ({ session, id })));
  const foreign = frames.filter(({ session, id }) => id !== page.mainFrame && urlHost(session.siteOf(id)) !== site);
  if (foreign.length === 0) return;
  const found =
    method === 'Input.dispatchMouseEvent'
      ? [await frameAt(page, Number(params.x), Number(params.y))]
      : // One that doesn't answer may be the one that has the keyboard.
        await Promise.all(
          foreign.map(({ session, id }) =>
            session.inWorld('document.hasFocus()', { frame: id }).then(
              (has) => (has ? id : ''),
              () => id,
            ),
          ),
        );
  const hit = foreign.find(({ id }) => found.includes(id));
  if (hit) requireOnSite(hit.session.siteOf(hit.id), site);
}

async function frameAt(page: DevtoolsSession, left: number, top: number): Promise<string> {
  const { pageX = 0, pageY = 0 } = asObject((await page.send('Page.getLayoutMetrics')).cssLayoutViewport);
  const at = { x: Math.round(left + Number(pageX)), y: Math.round(top + Number(pageY)) };
  const { backendNodeId, frameId } = await page.send('DOM.getNodeForLocation', at);
  const { node } = await page.send('DOM.describeNode', { backendNodeId });
  return asText(asObject(node).frameId) || asText(frameId);
}
