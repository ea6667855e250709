import type { InputCommand } from '../../../common/browser/input-commands.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { PersonTabs } from '../../tabs/person-tabs.ts';
import type { SideTab } from '../session/side-tab.ts';
import type { SideBrowser } from '../side-browser.ts';
import { untilAnswered } from '../waits/until-answered.ts';
import { type Navigation, readCommands, readNavigation, readTab, readView } from './read-cast-request.ts';
import { TabCast } from './tab-cast.ts';

interface Parts {
  side: Pick<SideBrowser, 'watched' | 'personUsed'>;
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
    const tab = this.#tab(id);
    if (tab.dialog) throwUnavailable(asksText);
    // First, so that an agent at work there lets go.
    this.#noteUse(tab, commands.some(begins));
    this.#renew(id);
    await tab.holdPicking(true);
    try {
      for (const { method, params } of commands) {
        tab.watcherAt = Date.now();
        await untilAnswered(tab, tab.cdp.send(method, params));
      }
    } catch {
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
    this.#noteUse(tab, true);
    await this.#go(tab, to);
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

  #noteUse(tab: SideTab, acts: boolean): void {
    tab.personAt = Date.now();
    if (!acts) return;
    this.parts.side.personUsed(tab.id);
    this.parts.tabs()?.keep(tab.id);
  }

  async #go(tab: SideTab, to: Navigation): Promise<void> {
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
      if (entry) await untilAnswered(tab, cdp.send('Page.navigateToHistoryEntry', { entryId: entry.id }));
    }
  }
}

function begins({ method, params: { type } }: InputCommand): boolean {
  if (method === 'Input.insertText') return true;
  return method === 'Input.dispatchKeyEvent' ? type !== 'keyUp' : type === 'mousePressed';
}

function ends({ method, params: { type } }: InputCommand): boolean {
  return method === 'Input.insertText' || type === 'mouseReleased' || type === 'keyUp';
}
