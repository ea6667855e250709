import { drawingSurface, eventOf, pause } from './page-media.ts';

interface SeekSpec {
  /** The side of the grid of cells that frames are compared by. */
  grid: number;
  /** The longest wait for a frame to be shown. */
  waitMs: number;
  /** The shortest wait where the engine doesn't tell of frames. */
  lookMs: number;
  /** For all further waits on frames that haven't changed. */
  budgetMs: number;
  /** From then on nothing is waited for. */
  deadlineMs: number;
}

/** Brightness, 0 to 255. */
export type Grid = number[];

/** Shows the frame of a time. A seek ends before its frame is there, and what is drawn then is the old one. */
export class FrameSeeker {
  readonly #video: HTMLVideoElement;
  readonly #spec: SeekSpec;
  readonly #surface: CanvasRenderingContext2D;
  readonly #endsAt: number;
  #tellsFrames: boolean | undefined;
  #budgetMs: number;
  #previous?: Grid;
  /** What was taken last may have been an older frame. */
  uncertain = false;

  constructor(video: HTMLVideoElement, spec: SeekSpec, startedAt: number) {
    this.#video = video;
    this.#spec = spec;
    this.#endsAt = startedAt + spec.deadlineMs;
    this.#budgetMs = spec.budgetMs;
    this.#tellsFrames = 'requestVideoFrameCallback' in video ? undefined : false;
    this.#surface = drawingSurface(spec.grid, spec.grid, { willReadFrequently: true }).context;
  }

  async seek(seconds: number): Promise<Grid> {
    const video = this.#video;
    const { waitMs } = this.#spec;
    const presented = this.#awaitFrame(video.currentTime, seconds);
    const startedAt = performance.now();
    const sought = eventOf(video, 'seeked');
    video.currentTime = seconds;
    await sought;
    const seekMs = performance.now() - startedAt;
    if (this.#tellsFrames !== false && !presented.came && !this.#isLate) await pause(waitMs, presented.promise);
    if (this.#tellsFrames && !presented.came && this.#mayWaitLonger() && this.#isUnchanged(this.#grab())) {
      await this.#waitFromBudget(waitMs, presented.promise);
    }
    presented.stop();
    this.#previous = await this.#take(presented.came, seekMs);
    return this.#previous;
  }

  get #isLate(): boolean {
    return performance.now() >= this.#endsAt;
  }

  async #take(wasPresented: boolean, seekMs: number): Promise<Grid> {
    this.uncertain = !wasPresented;
    if (wasPresented || this.#tellsFrames || this.#isLate) return this.#grab();
    this.#tellsFrames = false;
    const lookMs = Math.min(1000, Math.max(this.#spec.lookMs, 2 * seekMs));
    await pause(lookMs);
    const grid = this.#grab();
    if (!this.#isUnchanged(grid) || !this.#mayWaitLonger()) return grid;
    await this.#waitFromBudget(2 * lookMs);
    return this.#grab();
  }

  /** Listens for the frame that the seek brings, past one that is still of the old place. */
  #awaitFrame(from: number, to: number) {
    const video = this.#video;
    let done = () => {};
    const frame = { came: false, promise: new Promise<void>((resolve) => (done = resolve)), stop: () => {} };
    if (this.#tellsFrames === false) return frame;
    const ask = () => {
      const handle = video.requestVideoFrameCallback((_, { mediaTime }) => {
        this.#tellsFrames = true;
        if (this.uncertain && Math.abs(mediaTime - from) < Math.abs(mediaTime - to)) {
          this.uncertain = false;
          return ask();
        }
        frame.came = true;
        done();
      });
      frame.stop = () => video.cancelVideoFrameCallback(handle);
    };
    ask();
    return frame;
  }

  #mayWaitLonger(): boolean {
    return this.#previous !== undefined && this.#budgetMs > 0 && !this.#isLate;
  }

  async #waitFromBudget(ms: number, ended?: Promise<void>): Promise<void> {
    const startedAt = performance.now();
    await pause(Math.min(this.#budgetMs, ms), ended);
    this.#budgetMs -= performance.now() - startedAt;
  }

  #isUnchanged(grid: Grid): boolean {
    return grid.every((cell, at) => cell === this.#previous?.[at]);
  }

  #grab(): Grid {
    const { grid } = this.#spec;
    this.#surface.drawImage(this.#video, 0, 0, grid, grid);
    const { data } = this.#surface.getImageData(0, 0, grid, grid);
    const color = (at: number) => data[at] ?? 0;
    return Array.from({ length: grid * grid }, (_, cell) => {
      const at = cell * 4;
      return 0.299 * color(at) + 0.587 * color(at + 1) + 0.114 * color(at + 2);
    });
  }
}
