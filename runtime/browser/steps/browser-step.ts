import type { Page } from 'playwright-core';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import type { SecretCare } from '../../../common/browser/side-request.ts';
import type { WebStepAction } from '../../../common/browser/web-steps.ts';
import type { MotionStyle, Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import type { Yes } from '../../security/gate/yes.ts';

export const browserActions = [
  'click',
  'double_click',
  'right_click',
  'fill',
  'type',
  'press',
  'select',
  'check',
  'uncheck',
  'hover',
  'scroll_into_view',
  'upload',
  'scroll',
  'back',
  'forward',
  'reload',
  'drag',
] as const satisfies WebStepAction[];
export type BrowserAction = (typeof browserActions)[number];

/** One step on a tab of an agent's own browser. */
export interface BrowserStep {
  action: BrowserAction;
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
