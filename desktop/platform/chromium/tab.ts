import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Devtools } from '../web-tabs.ts';
import type { BrowserPipe } from './browser-pipe.ts';

/** What the browser says while a page goes over to another process, as from a website to the page of an error. */
const changing = 'Not attached to an active page';
const changeMs = 3000;
const lookMs = 20;

/** One page of the browser, as its tools see it. */
export class Tab implements Devtools {
  static async attach(browser: BrowserPipe, targetId: string): Promise<Tab> {
    const { sessionId } = await browser.call('Target.attachToTarget', { targetId, flatten: true });
    return new Tab(browser, targetId, String(sessionId));
  }

  /** One that the browser's tools have taken up by themselves. */
  static attached(browser: BrowserPipe, targetId: string, sessionId: string): Tab {
    return new Tab(browser, targetId, sessionId);
  }

  private constructor(
    readonly browser: BrowserPipe,
    readonly targetId: string,
    private readonly sessionId: string,
  ) {}

  async call(method: string, params?: JsonObject): Promise<JsonObject> {
    const latest = performance.now() + changeMs;
    while (true) {
      try {
        return await this.browser.call(method, params, this.sessionId);
      } catch (error) {
        if (!errorText(error).endsWith(changing) || performance.now() > latest) throw error;
        await sleep(lookMs);
      }
    }
  }

  on(event: string, listener: (params: JsonObject) => void): () => void {
    return this.browser.on(event, (params, sessionId) => {
      if (sessionId === this.sessionId) listener(params);
    });
  }

  child(sessionId: string): Tab {
    return new Tab(this.browser, this.targetId, sessionId);
  }
}
