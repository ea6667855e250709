import type { JsonObject } from '../../../common/json.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { Devtools, WebTab } from '../../platform/web-tabs.ts';
import { SideError } from './side-error.ts';

/** As many unanswered commands in a row, and the page hangs. */
const hungAfter = 3;

export const closedText = 'This tab was closed.';
const paused = 'The page did not answer in time – it may be paused in its DevTools.';
export const hungText = 'The page hangs and answers nothing – reload it, or open it anew.';
const busy = 'The page did not answer in time – it may be busy; try again.';

/** Commands to a page that may answer none. */
export class DevtoolsLine {
  #unanswered = 0;

  constructor(
    readonly tab: WebTab,
    private readonly timers: Timers,
    readonly devtools: Devtools = tab.devtools,
  ) {}

  /** To a frame that another process draws. */
  child(sessionId: string): DevtoolsLine {
    return new DevtoolsLine(this.tab, this.timers, this.devtools.child(sessionId));
  }

  call(method: string, params: JsonObject | undefined, timeoutMs: number): Promise<JsonObject> {
    if (this.tab.state.gone === 'closed') return Promise.reject(new SideError(closedText));
    return new Promise((resolve, reject) => {
      const timer = this.timers.set(() => reject(new SideError(this.#whyLate())), timeoutMs);
      const settle = <Value>(done: (value: Value) => void) => {
        return (value: Value) => {
          this.timers.clear(timer);
          this.#unanswered = 0;
          done(value);
        };
      };
      this.devtools.call(method, params).then(settle(resolve), settle(reject));
    });
  }

  #whyLate(): string {
    this.#unanswered++;
    if (this.tab.state.developerTools) return paused;
    return this.#unanswered >= hungAfter ? hungText : busy;
  }
}
