import { closestTo, editableFields, listen, together } from '../../../controls/listen.ts';

const nearBottomPx = 48;
const nearTopPx = 240;
const markRoomPx = 12;
const settleMs = 1000;

/** So long after a turn of the wheel or a key, a scroller may still move for it. */
const movesOnMs = 1000;

/** Keeps a scroller at its bottom, or, once the person has moved up, keeps what they read where it is. */
export class ScrollKeeper {
  /** Only an upward move of the person ends it; a resize never does. */
  stuck = true;
  /** The rows end before the chat does: their end is not the bottom. */
  endsEarly = false;
  /** Until the person does something, the view is at the end, or where the news begins when that is further up. */
  atNews = false;
  #scroller?: HTMLElement;
  readonly #hand = new ScrollingHand();
  #lastTop = 0;
  /** When its rows last changed. */
  #changedAt = 0;
  #lastSize = '';
  #anchors: { row: HTMLElement; top: number }[] = [];

  get nearTop(): boolean {
    return this.#scroller !== undefined && this.#scroller.scrollTop < nearTopPx;
  }

  get nearEnd(): boolean {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = this.#scroller ?? {};
    return scrollHeight - scrollTop - clientHeight < nearTopPx;
  }

  /** Gives the function that lets go of the element. */
  attach(scroller: HTMLElement): () => void {
    this.#scroller = scroller;
    const observer = new ResizeObserver(() => this.restorePosition());
    for (const element of [scroller, ...scroller.children]) observer.observe(element);
    const changes = new MutationObserver(() => {
      this.#changedAt = performance.now();
    });
    changes.observe(scroller, { subtree: true, childList: true });
    const stopFollowing = this.#hand.follow(scroller);
    const stopHearing = together(
      ...(['pointerdown', 'keydown', 'wheel'] as const).map((act) =>
        listen(document, act, () => (this.atNews = false), { passive: true, capture: true }),
      ),
    );
    return () => {
      observer.disconnect();
      changes.disconnect();
      stopFollowing();
      stopHearing();
    };
  }

  /** Before the rows change: notes where the first ones in view stand. */
  notePosition(): void {
    this.#anchors = [];
    if (this.stuck || !this.#scroller) return;
    const { scrollTop } = this.#scroller;
    const items = this.#scroller.firstElementChild?.children;
    // By halving: this runs at every scroll, among however many rows.
    let [low, high] = [0, items?.length ?? 0];
    while (low < high) {
      const middle = (low + high) >> 1;
      const item = items?.[middle];
      if (item instanceof HTMLElement && item.offsetTop < scrollTop) low = middle + 1;
      else high = middle;
    }
    // The rows that begin in view come first: one that begins above it may grow there.
    for (const index of [low, low + 1, low + 2, low + 3, low - 1]) {
      const row = items?.[index];
      const inView = row instanceof HTMLElement && row.offsetTop < scrollTop + this.#scroller.clientHeight;
      if (inView && row.dataset.messageId) this.#anchors.push({ row, top: row.offsetTop });
    }
  }

  /** After they have changed, whether lines came in above or below, or a picture has taken its room. */
  restorePosition(): void {
    const anchor = this.#anchors.find(({ row }) => row.isConnected);
    const shift = anchor ? anchor.row.offsetTop - anchor.top : 0;
    if (this.stuck || this.#newsMark()) this.#follow();
    else if (this.#scroller && shift !== 0) this.#scrollTo(this.#scroller.scrollTop + shift);
    this.notePosition();
  }

  scrolled(): void {
    if (!this.#scroller) return;
    const { scrollTop, scrollHeight, clientHeight } = this.#scroller;
    // Rows that shrink for a moment move the view up, too. The browser's own search moves it without a hand on the page.
    const isMeant = this.#hand.moves || performance.now() - this.#changedAt > settleMs;
    const upward = scrollTop < this.#lastTop - 1 && isMeant;
    // A screen reader scrolls without any key or pointer.
    if (isMeant && Math.abs(scrollTop - this.#lastTop) > 1) this.atNews = false;
    this.#lastTop = scrollTop;
    if (this.stuck && this.#size() !== this.#lastSize) this.#follow();
    else if (!this.endsEarly && scrollHeight - scrollTop - clientHeight <= nearBottomPx) this.stuck = true;
    else if (upward) this.stuck = false;
    else if (this.stuck) this.#follow();
    if (this.#anchors.length > 0 && !this.stuck) this.restorePosition();
    else this.notePosition();
  }

  toBottom(): void {
    this.stuck = true;
    this.#lastSize = this.#size();
    this.#scrollTo(this.#scroller?.scrollHeight ?? 0);
  }

  /** Brings the row of the first of these lines that has one into the middle, or to the top when it is too tall. */
  center(ids: readonly string[]): HTMLElement | undefined {
    const rows = new Map(this.#rows().map((row) => [row.dataset.messageId, row]));
    const row = rows.get(ids.find((id) => rows.has(id)));
    if (!row || !this.#scroller) return undefined;
    this.stuck = this.atNews = false;
    this.#scrollTo(row.offsetTop - Math.max(nearBottomPx, (this.#scroller.clientHeight - row.offsetHeight) / 2));
    this.#anchors = [];
    this.scrolled();
    return row;
  }

  /** The ids of the rows that start below the view. */
  idsBelow(): Set<string | undefined> {
    if (!this.#scroller) return new Set();
    const bottom = this.#scroller.scrollTop + this.#scroller.clientHeight;
    const rows = this.#rows();
    const below = rows.slice(rows.findLastIndex((row) => row.offsetTop < bottom) + 1);
    return new Set(below.map((row) => row.dataset.messageId));
  }

  /** News may be longer than the view, and pictures take their room late. */
  #follow(): void {
    this.toBottom();
    const mark = this.#newsMark();
    if (!mark || mark.offsetTop >= this.#lastTop) return;
    this.stuck = false;
    this.#scrollTo(mark.offsetTop - markRoomPx);
  }

  #newsMark(): HTMLElement | null | undefined {
    return this.atNews ? this.#scroller?.querySelector<HTMLElement>('.unread-divider') : undefined;
  }

  #scrollTo(top: number): void {
    if (!this.#scroller) return;
    this.#scroller.scrollTop = top;
    this.#lastTop = this.#scroller.scrollTop;
  }

  #rows(): HTMLElement[] {
    return [...(this.#scroller?.querySelectorAll<HTMLElement>('[data-message-id]') ?? [])];
  }

  #size(): string {
    return `${this.#scroller?.clientWidth}×${this.#scroller?.clientHeight}`;
  }
}

/** Tells a person's scrolling from all else that moves a scroller. */
class ScrollingHand {
  #lastAt = Number.NEGATIVE_INFINITY;
  /** The scrollbar is held, or a selection drawn. A press on the scrollbar hears of its end with the next move. */
  #holds = false;

  get moves(): boolean {
    return this.#holds || performance.now() - this.#lastAt < movesOnMs;
  }

  follow(scroller: HTMLElement): () => void {
    const note = () => {
      this.#lastAt = performance.now();
    };
    const letGo = ({ buttons }: PointerEvent) => {
      if (buttons > 0 || !this.#holds) return;
      this.#holds = false;
      note();
    };
    const press = () => {
      this.#holds = true;
    };
    return together(
      listen(scroller, 'wheel', note, { passive: true }),
      listen(scroller, 'touchmove', note, { passive: true }),
      // Letters that go into a field move nothing.
      listen(document, 'keydown', (event) => (event.key.length > 1 || !closestTo(event, editableFields)) && note()),
      listen(scroller, 'pointerdown', press),
      listen(document, 'pointermove', letGo),
      listen(document, 'pointerup', letGo),
      listen(document, 'pointercancel', letGo),
    );
  }
}
