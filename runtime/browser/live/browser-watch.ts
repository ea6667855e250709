import type { Page } from 'playwright-core';
import { errorText } from '../../../common/errors.ts';
import type { AgentBrowserFrame, AgentBrowserState } from '../../../common/records/live-view.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { BrowserView } from '../sessions/browser-session.ts';
import { Screencast } from './screencast.ts';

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
    const page = this.#watchers > 0 ? this.watched.view()?.active : undefined;
    if (this.cast?.page !== page) {
      const { cast } = this;
      this.cast = undefined;
      await cast?.stop();
      if (page && page !== this.#failed) await this.#start(page);
    }
    if (this.#watchers === 0) {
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
