import type { HandsRefusal } from '../../../common/desktop/hands.ts';
import { personActive, Refusal } from '../refusal.ts';

/** One input while it is played. It ends at once when the person touches the PC. */
export class Gesture {
  /** How far a scroll has come. */
  wheel?: HandsRefusal['wheel'];
  #refusal?: Refusal;
  #wake?: () => void;

  /** The person took over, or the caller stopped it. */
  end(why: 'person' | 'stop'): void {
    this.#refusal ??= why === 'person' ? personActive(this.wheel) : new Refusal('cancelled', 'Stopped.');
    this.#wake?.();
  }

  get isOver(): boolean {
    return this.#refusal !== undefined;
  }

  goOn(): void {
    if (this.#refusal) throw this.#refusal;
  }

  async pause(ms: number): Promise<void> {
    this.goOn();
    if (ms > 0) {
      let timer: ReturnType<typeof setTimeout> | undefined;
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
        timer = setTimeout(resolve, ms);
      });
      clearTimeout(timer);
    }
    this.goOn();
  }
}
