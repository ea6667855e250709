import type { CDPSession, Page } from 'playwright-core';
import { type InputCommand, type PictureGeometry, pictureGeometry } from '../../../common/browser/input-commands.ts';
import { errorText } from '../../../common/errors.ts';
import type { AgentBrowserFrame, AgentBrowserState } from '../../../common/records/live-view.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { BrowserView } from '../sessions/browser-session.ts';

const settings = { format: 'jpeg', quality: 60, maxWidth: 1280, maxHeight: 1280, everyNthFrame: 1 } as const;
const gapMs = 500;
/** So long after it came to another host, a page may still show what stood there before. */
const arrivingMs = 1000;
/** A page that hangs answers no command, but the browser has it all the same. */
const answerMs = 2000;

interface Watched {
  log: Log;
  clock: Clock;
  view(): BrowserView | undefined;
  state(live: boolean, error?: string): Promise<AgentBrowserState>;
  changed(state: AgentBrowserState): void;
  /** What the page shows now is not for agents. */
  isPrivate(page: Page): boolean;
  pictured(frame: AgentBrowserFrame): void;
  ended(): void;
}

/** One agent's browser while somebody watches it: its picture follows the tab that the agent works in. */
export class BrowserWatch {
  state?: AgentBrowserState;
  frame?: AgentBrowserFrame;
  cast?: Screencast;
  readonly #updates = new SerialQueue();
  #watchers = 0;
  /** Whoever watches from now on has another one. */
  #hasEnded = false;
  /** A page that could not be shown live. */
  #failed?: Page;
  #last: Promise<void> = Promise.resolve();

  constructor(
    private readonly agentId: string,
    private readonly watched: Watched,
  ) {}

  join(): () => void {
    this.#watchers++;
    void this.update();
    let stays = true;
    return () => {
      if (!stays) return;
      stays = false;
      this.#watchers--;
      void this.update();
    };
  }

  browserChanged(): void {
    this.#failed = undefined;
    void this.update();
  }

  /** One after another. */
  update(): Promise<void> {
    const { log } = this.watched;
    this.#last = this.#updates
      .run(() => this.#update())
      .catch((error: unknown) => {
        log.debug('browser view update failed', { agentId: this.agentId, error: errorText(error) });
      });
    return this.#last;
  }

  settled(): Promise<void> {
    return this.#last;
  }

  async #update(): Promise<void> {
    if (this.#hasEnded) return;
    const page = this.#watchers > 0 ? this.watched.view()?.active : undefined;
    if (this.cast?.page !== page) {
      const { cast } = this;
      this.cast = undefined;
      await cast?.stop();
      if (page && page !== this.#failed) await this.#start(page);
    }
    if (this.#watchers === 0) {
      this.#hasEnded = true;
      this.watched.ended();
      return;
    }
    const error = page && page === this.#failed ? 'The live view could not start for this tab.' : undefined;
    const state = await this.watched.state(this.cast !== undefined, error);
    if (this.state && sameButTime(this.state, state)) return;
    this.state = { ...state, at: Math.max(state.at, (this.state?.at ?? 0) + 1) };
    this.watched.changed(this.state);
  }

  async #start(page: Page): Promise<void> {
    this.#failed = undefined;
    try {
      this.cast = await Screencast.start(page, {
        moved: () => void this.update(),
        lost: () => {
          this.cast = undefined;
          void this.update();
        },
        isPrivate: () => this.watched.isPrivate(page),
        picture: (picture) => {
          const tab = this.watched.view()?.tabs.find((one) => one.page === page)?.tab;
          if (!tab || this.cast?.page !== page) return;
          const at = Math.max(this.watched.clock.now(), (this.frame?.at ?? 0) + 1);
          this.frame = { agentId: this.agentId, tab, ...picture, at };
          this.watched.pictured(this.frame);
        },
      });
    } catch (error) {
      const { log } = this.watched;
      log.debug('browser live view could not start', { agentId: this.agentId, error: firstLine(errorText(error)) });
      this.#failed = page;
    }
  }
}

function sameButTime(one: AgentBrowserState, other: AgentBrowserState): boolean {
  return JSON.stringify({ ...one, at: 0 }) === JSON.stringify({ ...other, at: 0 });
}

interface Picture {
  data: string;
  width: number;
  height: number;
  held?: true;
  site?: string;
}

interface Viewers {
  /** At most every half second, always the newest. */
  picture(picture: Picture): void;
  /** What the page shows now is not for agents. */
  isPrivate(): boolean;
  /** The page has another address. */
  moved(): void;
  /** The page went elsewhere before it answered, and no picture will come. */
  lost(): void;
}

/** The moving picture of one page, and the way for input into it. */
class Screencast {
  /** Of the newest picture. */
  geometry?: PictureGeometry;
  /** What the person does, in order. */
  readonly inputs = new SerialQueue();
  #waiting?: Picture;
  #timer?: NodeJS.Timeout;
  #passedAt = -Infinity;
  #stopped = false;
  #host = '';
  #arriving?: NodeJS.Timeout;

  private constructor(
    readonly page: Page,
    readonly devtools: CDPSession,
    private readonly viewers: Viewers,
  ) {}

  static async start(page: Page, viewers: Viewers): Promise<Screencast> {
    const devtools = await page.context().newCDPSession(page);
    const cast = new Screencast(page, devtools, viewers);
    cast.#arrive();
    devtools.on('Page.screencastFrame', ({ sessionId, data, metadata }) => {
      devtools.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      cast.geometry = pictureGeometry({ ...metadata }) ?? cast.geometry;
      const { deviceWidth = 0, deviceHeight = 0 } = metadata;
      const held = viewers.isPrivate() && { held: true as const };
      const site = !cast.#arriving && { site: cast.#host };
      cast.#offer({ data, width: Math.round(deviceWidth), height: Math.round(deviceHeight), ...held, ...site });
    });
    devtools.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      if (urlHost(frame.url) !== cast.#host) cast.#arrive(frame.url);
      viewers.moved();
    });
    const started = devtools.send('Page.enable').then(() => devtools.send('Page.startScreencast', settings));
    try {
      const isPrompt = await waitAtMost(answerMs, started);
      if (!isPrompt) started.catch(() => cast.#lose());
    } catch (error) {
      await cast.stop();
      throw error;
    }
    return cast;
  }

  async send({ method, params }: InputCommand): Promise<void> {
    await waitAtMost(answerMs, this.devtools.send(method, params as never));
  }

  /** A page that rests gives no new picture by itself. */
  renew(): void {
    this.#waiting = undefined;
    this.devtools.send('Page.stopScreencast').catch(() => {});
    this.devtools.send('Page.startScreencast', settings).catch(() => {});
  }

  async stop(): Promise<void> {
    this.#stopped = true;
    clearTimeout(this.#timer);
    clearTimeout(this.#arriving);
    this.devtools.send('Page.stopScreencast').catch(() => {});
    await this.devtools.detach().catch(() => {});
  }

  #arrive(url = this.page.url()): void {
    this.#host = urlHost(url);
    clearTimeout(this.#arriving);
    this.#arriving = setTimeout(() => {
      this.#arriving = undefined;
      if (!this.#stopped) this.renew();
    }, arrivingMs).unref();
  }

  async #lose(): Promise<void> {
    if (this.#stopped) return;
    await this.stop();
    this.viewers.lost();
  }

  #offer(picture: Picture): void {
    if (this.#stopped) return;
    this.#waiting = picture;
    if (this.#timer) return;
    const early = this.#passedAt + gapMs - performance.now();
    if (early <= 0) this.#pass();
    else this.#timer = setTimeout(() => this.#pass(), early).unref();
  }

  #pass(): void {
    this.#timer = undefined;
    this.#passedAt = performance.now();
    if (this.#waiting) this.viewers.picture(this.#waiting);
    this.#waiting = undefined;
  }
}
