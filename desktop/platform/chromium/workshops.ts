import { minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { type IdleStopper, idleStopper } from '../../../machine/processes/idle-stopper.ts';
import type { Workshop, WorkshopOptions } from '../shell.ts';
import type { BrowserPipe } from './browser-pipe.ts';
import { freeProfile } from './free-profile.ts';
import { findChromium, startChromium } from './start-chromium.ts';
import { ChromiumWorkshop } from './workshop.ts';

interface Options {
  env: NodeJS.ProcessEnv;
  /** Its own folder for what the browser keeps. */
  profile: string;
  timers?: Timers;
}

/** A browser that takes longer to open or close a page hangs. */
const answerMs = minuteMs;

/** One unseen browser for all workshops, which ends a quiet minute after the last. */
export class Workshops {
  readonly #timers: Timers;
  readonly #idle: IdleStopper;
  #browser?: Promise<BrowserPipe>;
  /** Of the browser before, which held the profile. */
  #ended?: Promise<void>;

  constructor(private readonly options: Options) {
    this.#timers = options.timers ?? unrefTimers;
    this.#idle = idleStopper({ idleMs: minuteMs, timers: this.#timers, stop: () => void this.close() });
  }

  async open(wanted: WorkshopOptions): Promise<Workshop> {
    const release = this.#idle.hold();
    const closed = (closing: Promise<unknown>) => {
      release();
      void this.#answered(closing).catch(() => {});
    };
    try {
      return await this.#answered(this.#open(wanted, closed));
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

  async #open(wanted: WorkshopOptions, closed: (closing: Promise<unknown>) => void): Promise<Workshop> {
    this.#browser ??= this.#startOnce();
    return ChromiumWorkshop.open(await this.#browser, wanted, closed);
  }

  /** Ends a browser that hangs, so that the next job gets another. */
  async #answered<Result>(step: Promise<Result>): Promise<Result> {
    const timer = this.#timers.set(() => void this.close(), answerMs);
    try {
      return await step;
    } finally {
      this.#timers.clear(timer);
    }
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
    await this.#ended;
    await freeProfile(profile);
    const browser = startChromium({ program, profile, env, args: shutIn });
    this.#ended = browser.ended;
    browser.on('Fetch.requestPaused', ({ requestId }, session) => {
      // A page's own requests are answered in its session, so this one came by another way.
      if (!session) void browser.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {});
    });
    // Commands are done in turn, so no page opens before.
    browser.call('Fetch.enable', { patterns: [{ urlPattern: '*' }] }).catch(() => {});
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
  '--disable-audio-output',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
];
