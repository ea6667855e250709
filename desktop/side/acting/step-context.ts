import type { MotionStyle, TimedPoint } from '../../../common/pointer/timed-point.ts';
import type { OpenTab } from '../guard/open-tab.ts';

export type PointerAction = 'click' | 'move' | 'type' | 'select' | 'scroll' | 'drag';

/** Where a step runs, and whose it is. */
export interface StepContext {
  open: OpenTab;
  worker: string;
  motion: MotionStyle;
  pace?: number;
  /** From `newStepGroup`: what the step holds of the page, until `releaseGroup`. */
  group: string;
  /** The step's press or key has been sent, whatever came of it. */
  hasPressed?: boolean;
  /** The agent's pointer sets off on this path. */
  moved(path: TimedPoint[], action: PointerAction, ref?: string): void;
}
