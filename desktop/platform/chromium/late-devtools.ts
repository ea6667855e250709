import type { JsonObject } from '../../../common/json.ts';
import type { Devtools } from '../web-tabs.ts';
import type { Tab } from './tab.ts';

type Listener = (params: JsonObject) => void;

/** The protocol of a page that is still to open, and perhaps of the next one in its place. */
export class LateDevtools implements Devtools {
  #page: Promise<Tab> = new Promise(() => {});
  #now?: Tab;
  readonly #listeners = new Map<Listener, { event: string; stop?: () => void }>();

  /** From now on it is that of this page. */
  bind(page: Promise<Tab>): void {
    this.#page = page;
    void page.then(
      (tab) => {
        this.#now = tab;
        for (const [listener, heard] of this.#listeners) heard.stop = tab.on(heard.event, listener);
      },
      () => {},
    );
  }

  async call(method: string, params?: JsonObject): Promise<JsonObject> {
    return (await this.#page).call(method, params);
  }

  on(event: string, listener: Listener): () => void {
    // The same function may hear several events.
    const own: Listener = (params) => listener(params);
    const heard = { event, stop: this.#now?.on(event, own) };
    this.#listeners.set(own, heard);
    return () => {
      this.#listeners.delete(own);
      heard.stop?.();
    };
  }

  child(sessionId: string): Devtools {
    if (!this.#now) throw new Error('This page has no frames yet.');
    return this.#now.child(sessionId);
  }
}
