// A browser that lives in a test's own time: every page has its own globals, and all share one store. A page that is
// killed hears nothing more, at whatever point it waited.

interface Range {
  from: string;
  to: string;
}

interface Job {
  at: number;
  order: number;
  page?: Globals;
  run(): unknown;
}

const start = 1_800_000_000_000;

export class World {
  now = start;
  #jobs: Job[] = [];
  #order = 0;

  constructor(readonly random: () => number) {}

  get passed(): number {
    return this.now - start;
  }

  later(ms: number, run: () => unknown, page?: Globals): Job {
    const job = { at: this.now + Math.max(0, ms || 0), order: ++this.#order, page, run };
    this.#jobs.push(job);
    return job;
  }

  /** After a short time that nobody knows. */
  soon(run: () => unknown, page?: Globals, most = 20): void {
    this.later(this.random() * most, run, page);
  }

  drop(job: unknown): void {
    const place = this.#jobs.indexOf(job as Job);
    if (place >= 0) this.#jobs.splice(place, 1);
  }

  async run(ms: number): Promise<void> {
    const end = this.now + ms;
    for (;;) {
      await new Promise((resolve) => setImmediate(resolve));
      let next: Job | undefined;
      for (const job of this.#jobs) {
        if (!next || job.at < next.at || (job.at === next.at && job.order < next.order)) next = job;
      }
      if (!next || next.at > end) break;
      this.drop(next);
      this.now = Math.max(this.now, next.at);
      if (!next.page?.dead) next.run();
    }
    this.now = end;
  }
}

export class FakeBlob {
  readonly bytes: Buffer;
  readonly type: string;

  constructor(parts: (Uint8Array | FakeBlob)[] = [], { type = '' } = {}) {
    this.bytes = Buffer.concat(parts.map((part) => (part instanceof FakeBlob ? part.bytes : part)));
    this.type = type;
  }

  get size(): number {
    return this.bytes.length;
  }

  async arrayBuffer(): Promise<ArrayBufferLike> {
    return new Uint8Array(this.bytes).buffer;
  }

  slice(start: number, end?: number): FakeBlob {
    return new FakeBlob([this.bytes.subarray(start, end)], { type: this.type });
  }
}

class LocalStorage {
  [key: string]: unknown;

  getItem(key: string): string | null {
    return Object.hasOwn(this, key) ? String(this[key]) : null;
  }

  setItem(key: string, value: string): void {
    this[key] = value;
  }

  removeItem(key: string): void {
    delete this[key];
  }
}

type LockWork = (lock: unknown) => unknown;

interface Lock {
  name: string;
  page: Globals;
}

export class Browser {
  readonly records = new Map<string, unknown>();
  readonly localStorage = new LocalStorage();
  readonly channels = new Set<{ page: Globals; name: string; onmessage?(event: { data: unknown }): void }>();
  readonly pages = new Set<Globals>();
  full = false;
  wasFull = false;
  onTransaction: (page: Globals) => void = () => {};
  #locks = new Set<Lock>();
  #waiting: (Lock & { grant(): void })[] = [];
  #lastWrite = 0;

  constructor(readonly world: World) {}

  kill(page: Globals): void {
    page.dead = true;
    this.pages.delete(page);
    for (const channel of this.channels) if (channel.page === page) this.channels.delete(channel);
    this.#waiting = this.#waiting.filter((lock) => lock.page !== page);
    for (const lock of this.#locks) if (lock.page === page) this.#release(lock);
  }

  /** Transactions are carried out whole, in their order, also when their page has gone meanwhile. */
  transact(page: Globals, writes: boolean, run: () => void, done: (error?: Error) => void): void {
    const { world } = this;
    // What still runs in here of a killed page would not in a browser.
    if (page.dead && !page.closed) return;
    this.onTransaction(page);
    const at = Math.max(this.#lastWrite, world.now + world.random() ** 6 * 300);
    this.#lastWrite = at;
    world.later(at - world.now, () => {
      // A killed page may have got to it, or not.
      if (page.dead && !page.closed && world.random() < 0.5) return;
      const failed = writes && this.full;
      if (!failed) run();
      if (!page.dead) done(failed ? new Error('QuotaExceededError') : undefined);
    });
  }

  requestLock(page: Globals, name: string, ...asked: [LockWork] | [LockOptions, LockWork]): Promise<unknown> {
    const [options, work] = asked.length === 2 ? asked : [{}, asked[0]];
    return new Promise((resolve, reject) => {
      if (page.dead) return;
      const lock = { name, page };
      const grant = () => {
        this.#locks.add(lock);
        this.world.soon(
          () => {
            const result = (async () => work(lock))();
            const end = () => this.#release(lock);
            result.then(end, end);
            result.then(resolve, reject);
          },
          page,
          3,
        );
      };
      const taken = [...this.#locks, ...this.#waiting].some((other) => other.name === name);
      if (!taken) grant();
      else if (options.ifAvailable) this.world.soon(() => Promise.resolve(work(null)).then(resolve, reject), page, 3);
      else this.#waiting.push({ ...lock, grant });
    });
  }

  #release(lock: Lock): void {
    if (!this.#locks.delete(lock)) return;
    const next = this.#waiting.findIndex(({ name }) => name === lock.name);
    if (next >= 0) this.#waiting.splice(next, 1)[0]?.grant();
  }
}

export class Globals extends EventTarget {
  dead = false;
  /** It had the time to end its last writes. */
  closed = false;
  readonly document = Object.assign(new EventTarget(), { hidden: false, activeElement: null });
  readonly values: Record<string, unknown>;

  constructor(readonly browser: Browser) {
    super();
    const { world } = browser;
    const page = this;
    const now = () => Math.floor(world.now);
    class PageDate extends Date {
      constructor(...given: [number]) {
        super(...(given.length > 0 ? given : ([now()] as const)));
      }
      static override now = now;
    }
    class Channel {
      onmessage?: (event: { data: unknown }) => void;
      readonly page = page;
      constructor(readonly name: string) {
        browser.channels.add(this);
      }
      postMessage(data: unknown): void {
        const copy = structuredClone(data);
        for (const other of browser.channels) {
          if (other !== this && other.name === this.name)
            world.soon(() => other.onmessage?.({ data: copy }), other.page, 5);
        }
      }
    }
    const timer = (run: () => void, ms = 0) => world.later(ms, run, page);
    const repeat = (run: () => void, ms: number) => {
      const handle = { job: undefined as unknown };
      const next = () => {
        handle.job = world.later(ms, next, page);
        run();
      };
      handle.job = world.later(ms, next, page);
      return handle;
    };
    this.values = {
      setTimeout: timer,
      clearTimeout: (job: unknown) => world.drop(job),
      setInterval: repeat,
      clearInterval: (handle?: { job: unknown }) => world.drop(handle?.job),
      requestAnimationFrame: (run: () => void) => timer(run, 16),
      cancelAnimationFrame: (job: unknown) => world.drop(job),
      Date: PageDate,
      performance: { now: () => world.passed },
      indexedDB: { open: () => this.#openDatabase() },
      IDBKeyRange: { bound: (from: string, to: string) => ({ from, to }) },
      navigator: {
        locks: { request: (name: string, ...asked: [LockWork]) => browser.requestLock(page, name, ...asked) },
        mediaDevices: {},
        userAgent: '',
        platform: '',
      },
      localStorage: browser.localStorage,
      BroadcastChannel: Channel,
      Blob: FakeBlob,
      File: class extends FakeBlob {},
      URL: { createObjectURL: () => 'blob:', revokeObjectURL: () => {} },
      AudioContext: class {},
      HTMLTextAreaElement: class {},
      isSecureContext: true,
      location: { hostname: 'tamsel.test', hash: '', href: '' },
      document: this.document,
      addEventListener: this.addEventListener.bind(this),
      removeEventListener: this.removeEventListener.bind(this),
      console: { ...console, warn() {}, log() {}, info() {}, error: (...a: unknown[]) => console.error(...a) },
      window: undefined,
    };
    this.values.globalThis = this.values;
    browser.pages.add(this);
  }

  #openDatabase(): unknown {
    const { browser } = this;
    const request: { result?: unknown; onsuccess?(): void } = {};
    const database = { transaction: (_: string, mode: string) => this.#transaction(mode === 'readwrite') };
    browser.world.soon(() => {
      request.result = database;
      request.onsuccess?.();
    }, this);
    return request;
  }

  #transaction(writes: boolean): unknown {
    const { records } = this.browser;
    const work: (() => void)[] = [];
    const request = (run: () => unknown) => {
      const asked: { result?: unknown; onsuccess?(): void } = {};
      work.push(() => {
        asked.result = run();
      });
      return asked;
    };
    const within = ({ from, to }: Range) =>
      [...records].filter(([key]) => key >= from && key <= to).sort(([a], [b]) => (a < b ? -1 : 1));
    let puts = false;
    const store = {
      get: (key: string) => request(() => copyOf(records.get(key))),
      put: (value: unknown, key: string) => {
        puts = true;
        const copy = copyOf(value);
        return request(() => records.set(key, copy));
      },
      delete: (key: string | Range) =>
        request(() => {
          if (typeof key === 'string') records.delete(key);
          else for (const [name] of within(key)) records.delete(name);
        }),
      getAll: (range: Range) => request(() => within(range).map(([, value]) => copyOf(value))),
      getAllKeys: (range: Range) => request(() => within(range).map(([key]) => key)),
      clear: () => request(() => records.clear()),
    };
    const transaction = {
      error: undefined as unknown,
      oncomplete: undefined as (() => void) | undefined,
      onabort: undefined as (() => void) | undefined,
      objectStore: () => store,
      commit: () => {
        this.browser.transact(
          this,
          writes && puts,
          () => {
            for (const step of work) step();
          },
          (error) => {
            transaction.error = error;
            if (error) transaction.onabort?.();
            else transaction.oncomplete?.();
          },
        );
      },
    };
    return transaction;
  }
}

function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf);
  if (value instanceof Uint8Array) return new Uint8Array(value);
  if (value?.constructor !== Object) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, copyOf(inner)]));
}
