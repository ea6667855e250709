interface HoldTapEvents {
  press(): void;
  tap(by: 'pointer' | 'key'): void;
  holdStart(): void;
  holdEnd(): void;
  holdCancel(): void;
}

type Schedule = (run: () => void, ms: number) => () => void;

const plainTimer: Schedule = (run, ms) => {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
};

/** Tells a press that is held from a tap. */
export class HoldTap {
  #state: 'idle' | 'down' | 'holding' = 'idle';
  #disarm: (() => void) | undefined;

  constructor(
    private readonly events: HoldTapEvents,
    private readonly canHold: () => boolean,
    private readonly schedule = plainTimer,
    private readonly holdMs = 300,
  ) {}

  get phase(): 'idle' | 'down' | 'holding' {
    return this.#state;
  }

  down(): void {
    if (this.#state !== 'idle') return;
    this.#state = 'down';
    this.events.press();
    // What the press set off may have ended it.
    if (this.phase === 'down' && this.canHold()) this.#disarm = this.schedule(() => this.#held(), this.holdMs);
  }

  up(): void {
    const before = this.#reset();
    if (before === 'down') this.events.tap('pointer');
    else if (before === 'holding') this.events.holdEnd();
  }

  cancel(): void {
    if (this.#reset() === 'holding') this.events.holdCancel();
  }

  key(): void {
    if (this.#state === 'idle') this.events.tap('key');
  }

  #held(): void {
    this.#disarm = undefined;
    if (this.#state !== 'down') return;
    this.#state = 'holding';
    this.events.holdStart();
  }

  #reset() {
    const before = this.#state;
    this.#state = 'idle';
    this.#disarm?.();
    this.#disarm = undefined;
    return before;
  }
}
