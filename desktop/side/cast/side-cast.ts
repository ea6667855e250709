import type { InputCommand } from '../../../common/browser/input-commands.ts';
import { requireOnSite, type ShownSite } from '../../../common/browser/shown-site.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { PersonTabs } from '../../tabs/person-tabs.ts';
import type { SideTab } from '../session/side-tab.ts';
import type { SideBrowser } from '../side-browser.ts';
import { untilAnswered } from '../waits/until-answered.ts';
import { type Navigation, readCommands, readNavigation, readSite, readTab, readView } from './read-cast-request.ts';
import { requireOwnFrames } from './require-own-frames.ts';
import { TabCast } from './tab-cast.ts';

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
    const cast = new TabCast(tab, this.parts.send);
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
