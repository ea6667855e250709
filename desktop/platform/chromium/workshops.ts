import { minuteMs } from '../../../common/time/durations.ts';
import { type IdleStopper, stopWhenIdle } from '../../../machine/processes/idle-stopper.ts';
import type { Workshop, WorkshopOptions } from '../shell.ts';
import type { BrowserPipe } from './browser-pipe.ts';
import { findChromium, startChromium } from './start-chromium.ts';
import { ChromiumWorkshop } from './workshop.ts';

interface Options {
  env: NodeJS.ProcessEnv;
  /** Its own folder for what the browser keeps. */
  profile: string;
  idleMs?: number;
}

/** One unseen browser for all workshops, which ends a quiet minute after the last. */
export class Workshops {
  readonly #idle: IdleStopper;
  #browser?: Promise<BrowserPipe>;

  constructor(private readonly options: Options) {
    this.#idle = stopWhenIdle(options.idleMs ?? minuteMs, () => void this.close());
  }

  async open(wanted: WorkshopOptions): Promise<Workshop> {
    const release = this.#idle.hold();
    try {
      this.#browser ??= this.#startOnce();
      return await ChromiumWorkshop.open(await this.#browser, wanted, release);
    } catch (error) {
      release();
      throw error;
    }
  }

  async close(): Promise<void> {
    this.#idle.clear();
    const browser = this.#browser;
    this.#browser = undefined;
    await browser?.then(
      (running) => running.close(),
      () => {},
    );
  }

  #startOnce(): Promise<BrowserPipe> {
    const starting = this.#start();
    const forget = () => {
      if (this.#browser === starting) this.#browser = undefined;
    };
    void starting.then(({ ended }) => ended).then(forget, forget);
    return starting;
  }

  async #start(): Promise<BrowserPipe> {
    const { env, profile } = this.options;
    const program = findChromium(env);
    if (!program) throw new Error('No Chromium or Chrome was found.');
    const browser = startChromium({ program, profile, env, args: shutIn });
    browser.on('Fetch.requestPaused', ({ requestId }, session) => {
      // A page's own requests are answered in its session, so this one came by another way.
      if (!session) void browser.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {});
    });
    await browser.call('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    return browser;
  }
}

/** Whatever a file brings along reaches nothing outside. */
const shutIn = [
  '--headless=new',
  '--host-resolver-rules=MAP * ~NOTFOUND',
  // Browsers of different ages know it by different names.
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--deny-permission-prompts',
  '--block-new-web-contents',
  '--disable-3d-apis',
  '--mute-audio',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
];
