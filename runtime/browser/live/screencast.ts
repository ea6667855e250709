import type { CDPSession, Page } from 'playwright-core';
import { type InputCommand, type PictureGeometry, pictureGeometry } from '../../../common/browser/input-commands.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { urlHost } from '../../../common/web-hosts.ts';

const settings = { format: 'jpeg', quality: 60, maxWidth: 1280, maxHeight: 1280, everyNthFrame: 1 } as const;
const gapMs = 500;
/** So long after it came to another host, a page may still show what stood there before. */
const arrivingMs = 1000;
/** A page that hangs answers no command, but the browser has it all the same. */
const answerMs = 2000;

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
export class Screencast {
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
