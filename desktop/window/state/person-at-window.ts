import { isPersonAt, type WindowUse } from '../../../common/desktop/window-use.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Power } from '../../platform/services.ts';

interface Parts {
  window: { readonly isFocused: boolean };
  power: Power;
  /** To the page. */
  tell(use: WindowUse): void;
  clock?: Clock;
}

/**
 * Whether the person is before the window. The page tells of what they do there, and hears what it cannot know: whether
 * the window has the focus, and what they do in its websites.
 */
export class PersonAtWindow {
  readonly #clock: Clock;
  #usedAt = 0;
  #toldAt = 0;
  #toldFocus = false;
  #isLocked = false;

  constructor(private readonly parts: Parts) {
    this.#clock = parts.clock ?? systemClock;
    parts.power.onEvent((event) => {
      if (event === 'lock' || event === 'unlock') this.#isLocked = event === 'lock';
      this.focusMayChange();
    });
  }

  get isHere(): boolean {
    return isPersonAt(this.#use, this.#clock.now());
  }

  usedPage(): void {
    this.#usedAt = this.#clock.now();
    this.focusMayChange();
  }

  usedWebsite(): void {
    this.usedPage();
    if (Math.abs(this.#usedAt - this.#toldAt) >= secondMs) this.tellPage();
  }

  focusMayChange(): void {
    if (this.#use.focused !== this.#toldFocus) this.tellPage();
  }

  tellPage(): void {
    const use = this.#use;
    this.#toldAt = this.#clock.now();
    this.#toldFocus = use.focused;
    this.parts.tell(use);
  }

  get #use(): WindowUse {
    return { focused: this.parts.window.isFocused && !this.#isLocked, usedAt: this.#usedAt };
  }
}
