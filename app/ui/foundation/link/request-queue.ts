const limitMs = 8000;

/** What waits for the link to open, each entry for a limited time. */
export class RequestQueue<Request> {
  readonly #timers = new Map<Request, ReturnType<typeof setTimeout> | undefined>();

  /** Without `onExpiry` the entry has no limit; else its time runs from `since`. */
  add(request: Request, onExpiry?: () => void, since = Date.now()): void {
    const expire = () => {
      this.#timers.delete(request);
      onExpiry?.();
    };
    this.#timers.set(request, onExpiry && setTimeout(expire, since + limitMs - Date.now()));
  }

  /** All entries, in the order they were added. */
  take(): Request[] {
    const requests = [...this.#timers.keys()];
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    return requests;
  }
}
