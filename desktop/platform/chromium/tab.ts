import type { JsonObject } from '../../../common/json.ts';
import type { Devtools } from '../web-tabs.ts';
import type { BrowserPipe } from './browser-pipe.ts';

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

  call(method: string, params?: JsonObject): Promise<JsonObject> {
    return this.browser.call(method, params, this.sessionId);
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
