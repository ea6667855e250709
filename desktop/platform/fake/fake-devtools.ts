import type { JsonObject } from '../../../common/json.ts';
import type { Devtools } from '../web-tabs.ts';

type Answer = (params: JsonObject) => JsonObject | Promise<JsonObject>;

/** A page's protocol whose part the test plays. What it has no answer for gives an empty one. */
export class FakeDevtools implements Devtools {
  readonly calls: { method: string; params: JsonObject }[] = [];
  readonly answers = new Map<string, Answer>();
  readonly #listeners = new Map<string, Set<(params: JsonObject) => void>>();
  readonly #children = new Map<string, FakeDevtools>();

  async call(method: string, params: JsonObject = {}): Promise<JsonObject> {
    this.calls.push({ method, params });
    return (await this.answers.get(method)?.(params)) ?? {};
  }

  on(event: string, listener: (params: JsonObject) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  child(sessionId: string): FakeDevtools {
    const child = this.#children.get(sessionId) ?? new FakeDevtools();
    this.#children.set(sessionId, child);
    return child;
  }

  emit(event: string, params: JsonObject = {}): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(params);
  }

  /** What was asked of the method so far. */
  asked(method: string): JsonObject[] {
    return this.calls.filter((call) => call.method === method).map(({ params }) => params);
  }
}
