import { errorText } from '../../../../common/errors.ts';
import type { HeldView, LiveFrame, PulledView } from '../../../../common/records/live-view.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';

/** Of a megabyte each; the largest screens fill a few. */
const mostParts = 32;

/** What a watched view shows. Each change makes a new one. */
export interface LiveView<State, Frame extends LiveFrame = LiveFrame> {
  state: State | null;
  frame: Frame | null;
  /** A text for the person. */
  error: string | null;
}

interface PushSource<State, Frame extends LiveFrame> {
  /** Asked at the first listener of a view. */
  serves(key: string): boolean;
  subscribe(key: string): Promise<{ state: State; frame?: Frame }>;
  unsubscribe(key: string): Promise<unknown>;
  onState(listener: (key: string, state: State) => void): void;
  onFrame(listener: (key: string, frame: Frame) => void): void;
}

interface FeedOptions<State, Frame extends LiveFrame> {
  /** Views that it does not serve are pulled. */
  push?: PushSource<State, Frame>;
  pull(key: string, after: HeldView): Promise<PulledView<State, Frame>>;
  pullPart(key: string, at: number, index: number): Promise<{ data: string }>;
  /** Whenever the link to the runtime opens. */
  onOpen(listener: () => void): void;
  /** Without it, a failed pull is the last until the view starts anew. */
  retryMs?: number;
  /** How many views that nobody watches keep their picture. */
  keep?: number;
}

interface Entry<State, Frame extends LiveFrame> {
  listeners: Set<{ tell(view: LiveView<State, Frame>): void }>;
  view: LiveView<State, Frame>;
  pulls: boolean;
  /** What was asked for in an earlier one is no longer wanted. */
  epoch: number;
  pulling: boolean;
  after: HeldView;
  refreshing: boolean;
}

/** The newest state and picture of each watched browser that runs elsewhere. */
export class LiveViewFeed<State extends { at: number }, Frame extends LiveFrame = LiveFrame> {
  readonly #entries = new Map<string, Entry<State, Frame>>();
  #isWired = false;

  constructor(private readonly options: FeedOptions<State, Frame>) {}

  /** Gives the function that stops it. */
  subscribe(key: string, tell: (view: LiveView<State, Frame>) => void): () => void {
    this.#wire();
    const entry = this.#entries.get(key) ?? newEntry<State, Frame>();
    this.#entries.set(key, entry);
    const listener = { tell };
    entry.listeners.add(listener);
    const { state, frame, error } = entry.view;
    if (state || frame || error !== null) tellOne(listener, entry.view);
    if (entry.listeners.size === 1) this.#startFirst(key, entry);
    return () => {
      if (entry.listeners.delete(listener) && entry.listeners.size === 0) this.#stop(key, entry);
    };
  }

  /** The views that somebody watches. */
  active(): string[] {
    return [...this.#entries].filter(([, { listeners }]) => listeners.size > 0).map(([key]) => key);
  }

  /** Asks at once for what a watched, pulled view has new. */
  refresh(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry?.pulls || entry.listeners.size === 0 || entry.refreshing) return;
    entry.refreshing = true;
    entry.epoch++;
    void this.#pull(key, entry, entry.after);
  }

  /** Forgets a view that nobody watches. */
  drop(key: string): void {
    const entry = this.#entries.get(key);
    if (entry && isIdle(entry)) this.#entries.delete(key);
  }

  last(key: string): LiveView<State, Frame> | undefined {
    return this.#entries.get(key)?.view;
  }

  #wire(): void {
    if (this.#isWired) return;
    this.#isWired = true;
    const { push, onOpen } = this.options;
    push?.onState((key, state) => this.#publishPushed(key, { state, error: null }));
    push?.onFrame((key, frame) => this.#publishPushed(key, { frame }));
    onOpen(() => {
      for (const key of this.active()) {
        const entry = this.#entries.get(key);
        if (entry) this.#start(key, entry);
      }
    });
  }

  #startFirst(key: string, entry: Entry<State, Frame>): void {
    entry.pulls = !this.options.push?.serves(key);
    if (!entry.pulls || !entry.pulling) this.#start(key, entry);
  }

  #start(key: string, entry: Entry<State, Frame>): void {
    entry.epoch++;
    entry.pulling = false;
    entry.refreshing = false;
    if (entry.pulls) void this.#pull(key, entry, {});
    else void this.#push(key, entry);
  }

  #stop(key: string, entry: Entry<State, Frame>): void {
    if (entry.pulls) this.#trim(key, entry);
    else this.options.push?.unsubscribe(key).catch(() => {});
  }

  async #push(key: string, entry: Entry<State, Frame>): Promise<void> {
    const { epoch } = entry;
    const isWanted = () => entry.epoch === epoch && entry.listeners.size > 0;
    try {
      const now = await this.options.push?.subscribe(key);
      if (now && isWanted()) publish(entry, { ...now, error: null });
    } catch (error) {
      if (isWanted()) publish(entry, { error: errorText(error) });
    }
  }

  async #pull(key: string, entry: Entry<State, Frame>, held: HeldView): Promise<void> {
    const { retryMs } = this.options;
    const { epoch } = entry;
    const after = { ...held };
    entry.after = after;
    entry.pulling = true;
    while (entry.listeners.size > 0) {
      const pulled = await this.#pullOnce(key, after).catch((error: unknown) => ({ error: errorText(error) }));
      if (entry.epoch !== epoch) return;
      entry.refreshing = false;
      if (!('error' in pulled)) {
        takePulled(entry, pulled);
        continue;
      }
      if (entry.listeners.size > 0) publish(entry, pulled);
      if (retryMs === undefined) break;
      await new Promise((resolve) => setTimeout(resolve, retryMs));
      if (entry.epoch !== epoch) return;
    }
    entry.pulling = false;
    this.#trim(key, entry);
  }

  async #pullOnce(key: string, after: HeldView): Promise<{ state: State; frame?: Frame }> {
    const { state, frame, parts = 1 } = await this.options.pull(key, { ...after });
    if (!frame) return { state };
    // Another PC may say anything.
    if (parts > mostParts) throw new Error('The picture is too large.');
    const data = [frame.data];
    try {
      for (let index = 1; index < parts; index++) {
        data.push((await this.options.pullPart(key, frame.at, index)).data);
      }
    } catch (error) {
      // A newer picture has taken its place.
      if (failedWith(error, 'not_found')) return { state };
      throw error;
    }
    return { state, frame: { ...frame, data: data.join('') } };
  }

  #publishPushed(key: string, change: Partial<LiveView<State, Frame>>): void {
    const entry = this.#entries.get(key);
    if (entry && !entry.pulls && entry.listeners.size > 0) publish(entry, change);
  }

  #trim(key: string, entry: Entry<State, Frame>): void {
    if (!isIdle(entry) || this.#entries.get(key) !== entry) return;
    this.#entries.delete(key);
    const { keep } = this.options;
    if (keep === undefined || !entry.view.frame) return;
    this.#entries.set(key, entry);
    const idle = [...this.#entries].filter(([, one]) => isIdle(one));
    for (const [oldest] of idle.slice(0, Math.max(0, idle.length - keep))) this.#entries.delete(oldest);
  }
}

function newEntry<State, Frame extends LiveFrame>(): Entry<State, Frame> {
  return {
    listeners: new Set(),
    view: { state: null, frame: null, error: null },
    pulls: false,
    epoch: 0,
    pulling: false,
    after: {},
    refreshing: false,
  };
}

function isIdle({ listeners, pulling }: Entry<unknown, LiveFrame>): boolean {
  return listeners.size === 0 && !pulling;
}

function takePulled<State extends { at: number }, Frame extends LiveFrame>(
  entry: Entry<State, Frame>,
  { state, frame }: { state: State; frame?: Frame },
): void {
  const isNew = frame !== undefined || entry.view.error !== null || entry.view.state?.at !== state.at;
  entry.after.state = state.at;
  if (frame) entry.after.frame = frame.at;
  if (isNew && entry.listeners.size > 0) publish(entry, { state, ...(frame && { frame }), error: null });
}

function publish<State, Frame extends LiveFrame>(
  entry: Entry<State, Frame>,
  change: Partial<LiveView<State, Frame>>,
): void {
  entry.view = { ...entry.view, ...change };
  for (const listener of [...entry.listeners]) tellOne(listener, entry.view);
}

function tellOne<View>(listener: { tell(view: View): void }, view: View): void {
  try {
    listener.tell(view);
  } catch (error) {
    console.error('[browser] view listener failed', error);
  }
}
