const nearBottomPx = 48;
const nearTopPx = 240;
const anchorRows = 3;

/** Keeps a scroller at its bottom, or, once the person has moved up, keeps what they read where it is. */
export class ScrollKeeper {
  /** Only an upward move of the person ends it; a resize never does. */
  stuck = true;
  #scroller?: HTMLElement;
  #lastTop = 0;
  #lastSize = '';
  #anchors: { row: HTMLElement; top: number }[] = [];

  get nearTop(): boolean {
    return this.#scroller !== undefined && this.#scroller.scrollTop < nearTopPx;
  }

  /** Gives the function that lets go of the element. */
  attach(scroller: HTMLElement): () => void {
    this.#scroller = scroller;
    const observer = new ResizeObserver(() => this.stuck && this.toBottom());
    for (const element of [scroller, ...scroller.children]) observer.observe(element);
    return () => observer.disconnect();
  }

  /** Before the rows change: notes where the first ones in view stand. */
  notePosition(): void {
    const scrollTop = this.#scroller?.scrollTop ?? 0;
    const rows = this.stuck ? [] : this.#rows();
    const first = rows.findIndex((row) => row.offsetTop + row.offsetHeight > scrollTop);
    this.#anchors = rows.slice(first, first + anchorRows).map((row) => ({ row, top: row.offsetTop }));
  }

  /** After they have changed, whether lines came in above, below or both. */
  restorePosition(): void {
    const anchor = this.#anchors.find(({ row }) => row.isConnected);
    const shift = anchor ? anchor.row.offsetTop - anchor.top : 0;
    if (this.stuck) this.toBottom();
    else if (this.#scroller && shift !== 0) this.#scrollTo(this.#scroller.scrollTop + shift);
  }

  scrolled(): void {
    if (!this.#scroller) return;
    const { scrollTop, scrollHeight, clientHeight } = this.#scroller;
    const upward = scrollTop < this.#lastTop - 1;
    this.#lastTop = scrollTop;
    if (this.stuck && this.#size() !== this.#lastSize) this.toBottom();
    else if (scrollHeight - scrollTop - clientHeight <= nearBottomPx) this.stuck = true;
    else if (upward) this.stuck = false;
    else if (this.stuck) this.toBottom();
  }

  toBottom(): void {
    this.stuck = true;
    this.#lastSize = this.#size();
    this.#scrollTo(this.#scroller?.scrollHeight ?? 0);
  }

  /** The ids of the rows that start below the view. */
  idsBelow(): Set<string | undefined> {
    if (!this.#scroller) return new Set();
    const bottom = this.#scroller.scrollTop + this.#scroller.clientHeight;
    const rows = this.#rows();
    const below = rows.slice(rows.findLastIndex((row) => row.offsetTop < bottom) + 1);
    return new Set(below.map((row) => row.dataset.messageId));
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
