import type { Page } from 'playwright-core';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import type { SecretCare } from '../../../common/browser/side-request.ts';
import type { WebStepAction } from '../../../common/browser/web-steps.ts';
import type { MotionStyle, Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import type { Yes } from '../../security/gate/yes.ts';

/** In the order in which agents read them. */
export const browserActions = Object.keys({
  click: 0,
  double_click: 0,
  right_click: 0,
  fill: 0,
  type: 0,
  press: 0,
  select: 0,
  check: 0,
  uncheck: 0,
  hover: 0,
  scroll_into_view: 0,
  upload: 0,
  scroll: 0,
  back: 0,
  forward: 0,
  reload: 0,
  drag: 0,
} satisfies Record<WebStepAction, 0>) as WebStepAction[];

/** One step on a tab of an agent's own browser. */
export interface BrowserStep {
  action: WebStepAction;
  target?: ElementTarget;
  value?: string;
  /** A stored secret, in place of `value`. */
  secretId?: string;
  values?: string[];
  key?: string;
  /** Workspace paths. */
  files?: string[];
  /** CSS pixels to scroll; positive is down. */
  amount?: number;
  /** A point inside the target, from its top left corner. */
  offset?: Point;
}

/** Where a step took the pointer. */
export interface StepPoint extends Point {
  /** Which of the batch's steps. */
  step: number;
  tab: string;
  path: TimedPoint[];
  pressMs: number;
}

export interface StepOptions {
  motion?: MotionStyle;
  pace?: number;
  /** Ends the batch before its next step. */
  signal?: AbortSignal;
  /** The value of a stored secret for the host that would get it, and those of its form; fails when one may not. */
  secret?(id: string, host: string, formHosts: readonly string[]): Promise<string>;
  careOf?(id: string): SecretCare;
  /** To the steps as a whole: they begin on the site that its question named. */
  yes?: Yes;
  /** Runs right before each step, with the pointer in place, and may refuse it. What the yes names must still be so when the step runs. */
  before?(index: number, step: BrowserStep, page: Page, timeoutMs: number): Promise<Yes>;
}
