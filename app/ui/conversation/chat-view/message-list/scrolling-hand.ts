import { closestTo, editableFields, listen, together } from '../../../controls/listen.ts';

/** So long after a turn of the wheel or a key, a scroller may still move for it. */
const movesOnMs = 1000;

/** Tells a person's scrolling from all else that moves a scroller. */
export class ScrollingHand {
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
