import type { ShownSite } from '../../../common/browser/shown-site.ts';
import { clamp } from '../../../common/clamp.ts';
import { OstrelError } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { HeldView, LiveFrame, PulledView } from '../../../common/records/live-view.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Clock } from '../../../common/time/clock.ts';

const heldOpenMs = 10_000;
const partsMs = 60_000;
const mostViewers = 256;
const mostCut = 16;

/** Where the pictures and states of one kind of view come from. Both carry stamps that rise. */
interface ViewSource<State extends { at: number }, Frame extends LiveFrame> {
  watch(view: string, viewer: Viewer): () => void;
  current(view: string): Promise<{ state: State; frame?: Frame }>;
  /** Calls whenever the view may have something new. */
  onChange(view: string, changed: () => void): () => void;
  /** What somebody sees of it who sees only that site. */
  on(site: string, seen: { state: State; frame?: Frame }): { state: State; frame?: Frame };
}

/** Who asks: their pictures are paced and cut for themselves. */
export interface Viewer {
  caller: string;
  view: string;
  /** The least time between two pictures. */
  gapMs: number;
  /** The size of picture they want, where that can be chosen. */
  size?: { width: number; height: number };
  site?: ShownSite;
}

export interface PullRequest {
  after?: HeldView;
  /** Characters of a picture that one answer may hold. */
  maxBytes?: number;
  waitMs?: number;
}

interface CutFrame {
  at: number;
  data: string;
  size: number;
  until: number;
}

/** Answers a viewer as soon as there is something newer than what it holds, or when its time is over. */
export class FramePuller<State extends { at: number }, Frame extends LiveFrame> {
  readonly #sent = new Map<string, number>();
  readonly #cut = new Map<string, CutFrame>();

  constructor(
    private readonly source: ViewSource<State, Frame>,
    private readonly clock: Clock,
  ) {}

  async pull(viewer: Viewer, request: PullRequest, signal: AbortSignal): Promise<PulledView<State, Frame>> {
    const release = this.source.watch(viewer.view, viewer);
    const news = new News(signal);
    const stop = this.source.onChange(viewer.view, () => news.arrive());
    signal.addEventListener('abort', news.arrive);
    try {
      return await this.#nextFor(viewer, request, news);
    } finally {
      stop();
      signal.removeEventListener('abort', news.arrive);
      // A viewer that asks again soon finds the picture running.
      setTimeout(release, heldOpenMs).unref();
    }
  }

  part({ caller, view }: Pick<Viewer, 'caller' | 'view'>, at: number, index: number): { data: string } {
    const cut = this.#cut.get(keyOf(caller, view));
    const isThere = cut && cut.at === at && cut.until > this.clock.now() && index >= 0;
    const data = isThere ? cut.data.slice(index * cut.size, (index + 1) * cut.size) : '';
    if (data) return { data };
    throw new OstrelError('not_found', 'That picture is gone. Look again.');
  }

  async #nextFor(
    viewer: Viewer,
    { after = {}, maxBytes = mebibyte, waitMs = 20_000 }: PullRequest,
    news: News,
  ): Promise<PulledView<State, Frame>> {
    const key = keyOf(viewer.caller, viewer.view);
    const deadline = this.clock.now() + clamp(waitMs, 1000, 20_000);
    for (;;) {
      news.seen();
      const seen = await this.source.current(viewer.view);
      const { state, frame } = viewer.site === undefined ? seen : this.source.on(viewer.site, seen);
      const now = this.clock.now();
      const isNew = frame !== undefined && frame.at > (after.frame ?? -1);
      const since = now - (this.#sent.get(key) ?? -Infinity);
      // A clock that went back holds no picture up.
      const dueIn = isNew ? (since >= 0 ? viewer.gapMs - since : 0) : Infinity;
      if (isNew && dueIn <= 0) return this.#answer(key, state, frame, maxBytes);
      if (state.at > (after.state ?? -1) || news.signal.aborted || now >= deadline) {
        this.#cut.delete(key);
        return { state };
      }
      await news.next(Math.min(deadline - now, dueIn));
    }
  }

  #answer(key: string, state: State, frame: Frame, maxBytes: number): PulledView<State, Frame> {
    const now = this.clock.now();
    this.#cut.delete(key);
    setNewest(this.#sent, key, now, mostViewers);
    if (frame.data.length <= maxBytes) return { state, frame };
    setNewest(this.#cut, key, { at: frame.at, data: frame.data, size: maxBytes, until: now + partsMs }, mostCut);
    const parts = Math.ceil(frame.data.length / maxBytes);
    return { state, frame: { ...frame, data: frame.data.slice(0, maxBytes) }, parts };
  }
}

/** Whether something came since it was last looked at. */
class News {
  #isNew = false;
  #wake = () => {};

  constructor(readonly signal: AbortSignal) {}

  readonly arrive = (): void => {
    this.#isNew = true;
    this.#wake();
  };

  seen(): void {
    this.#isNew = false;
  }

  next(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, this.#isNew ? 0 : ms).unref();
      this.#wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }
}

function setNewest<Value>(map: Map<string, Value>, key: string, value: Value, max: number): void {
  map.delete(key);
  map.set(key, value);
  keepNewest(map, max);
}

function keyOf(caller: string, view: string): string {
  return JSON.stringify([caller, view]);
}
