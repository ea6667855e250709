import { setTimeout as pause } from 'node:timers/promises';
import { secondMs } from '../../../common/time/durations.ts';
import type { Extension } from '../../platform/linux/services/screen/ask-extension.ts';
import type { Desk } from '../../platform/x11/desk.ts';
import { Refusal } from '../refusal.ts';

const name = '_TAMSEL_HANDS';
const allChanges = 1 | 2 | 4;
const longestWaitMs = 5 * secondMs;

/** Several companies may work on one PC: only one at a time moves the mouse. */
export class Turn {
  /** Another company's program moves the mouse now. */
  isOthers = false;

  static async of(desk: Desk): Promise<Turn> {
    const window = desk.client.AllocID();
    desk.do('CreateWindow', window, desk.root, 0, 0, 1, 1, 0, 0, 0, 0, {});
    const turn = new Turn(desk, window, await desk.atom(name));
    desk.onEvent(({ selection, owner }) => {
      if (selection === turn.selection && owner !== undefined) turn.isOthers = owner !== 0 && owner !== window;
    });
    const fixes = await desk.ask<Extension>('require', 'fixes');
    fixes.SelectSelectionInput?.(window, turn.selection, allChanges);
    turn.isOthers = (await desk.ask<number>('GetSelectionOwner', turn.selection)) !== 0;
    return turn;
  }

  private constructor(
    private readonly desk: Desk,
    private readonly window: number,
    private readonly selection: number,
  ) {}

  async take(): Promise<void> {
    for (const since = performance.now(); !(await this.#tryTake()); ) {
      if (performance.now() - since > longestWaitMs) {
        throw new Refusal(
          'conflict',
          'Another company of this PC is using the mouse and keyboard. Try again in a moment.',
        );
      }
      await pause(20 + Math.random() * 20);
    }
  }

  give(): void {
    this.desk.do('SetSelectionOwner', 0, this.selection, 0);
  }

  #tryTake(): Promise<boolean> {
    return whileHeld(this.desk, async () => {
      const owner = await this.desk.ask<number>('GetSelectionOwner', this.selection);
      if (owner !== 0 && owner !== this.window) return false;
      this.desk.do('SetSelectionOwner', this.window, this.selection, 0);
      return true;
    });
  }
}

/** No other program changes anything on the screen meanwhile; it stands still, so this must be short. */
export async function whileHeld<Result>(desk: Desk, work: () => Promise<Result>): Promise<Result> {
  desk.do('GrabServer');
  try {
    return await work();
  } finally {
    desk.do('UngrabServer');
  }
}
