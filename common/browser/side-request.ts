import type { MotionStyle } from '../pointer/timed-point.ts';
import type { AgreedFacts, PageFacts } from './element-facts.ts';
import type { NamedBy } from './element-target.ts';
import type { OpenWeb } from './open-web.ts';
import type { WebStepAction } from './web-steps.ts';

// What the runtime asks of the websites in the app's window.

/** In the order in which agents read them. */
export const sideStepActions = [
  'click',
  'double_click',
  'right_click',
  'hover',
  'fill',
  'type',
  'press',
  'select',
  'check',
  'uncheck',
  'scroll',
  'scroll_into_view',
  'back',
  'forward',
  'reload',
  'drag',
] as const satisfies WebStepAction[];
export type SideStepAction = (typeof sideStepActions)[number];

/**
 * What a page may do with a stored value: go on showing it, such as a user name; take it where nobody sees it
 * afterwards; or take it in secret fields alone, such as a password.
 */
export type SecretCare = 'shown' | 'covered' | 'secret-field';

/** One step on a tab. Its refs are those of the tab's outline: "s12", or "f2s12" in a frame of another site. */
export interface SideStep {
  action: SideStepAction;
  ref?: string;
  /** How the agent named the element, when it was not by a ref that it had read. */
  named?: Exclude<NamedBy, 'ref'>;
  /** With a ref, from the element's corner; else from that of the page's window. */
  x?: number;
  y?: number;
  /** Where a drag lets go. */
  toRef?: string;
  toX?: number;
  toY?: number;
  value?: string;
  /** The value is a stored one, and goes to a field of this host alone, whose form hands it to no others than these. */
  secret?: { host: string; formHosts: string[]; care: SecretCare };
  values?: string[];
  key?: string;
  /** How far to scroll. */
  dx?: number;
  dy?: number;
  /** What the person said yes to: the step is taken only while the page still says so. */
  expect?: AgreedFacts;
  /** Where it was found harmless, so that nobody had to be asked: no other page gets it. */
  judgedOn?: PageFacts;
  /** What the page asked in a window of its own when the step was judged; empty for nothing. */
  asks?: string;
}

export function isSideRef(ref: string): boolean {
  return /^(f\d{1,12})?s\d{1,12}$/.test(ref);
}

export function foreignRefText(ref: string): string {
  return `${JSON.stringify(ref)} is not a side-browser ref (they look like s123 – take a snapshot or use find).`;
}

/** Each that is given must hold. */
export interface SideWait {
  text?: string;
  gone?: string;
  /** A part of the address, or a pattern with "*". */
  url?: string;
  change?: boolean;
  idle?: boolean;
  /** Ends the agent's waits on the tab. */
  cancel?: boolean;
  timeoutMs?: number;
}

export const sideActions = [
  'tabs',
  'open',
  'close',
  'snapshot',
  'find',
  'act',
  'describe',
  'screenshot',
  'text',
  'texts',
  'field',
  'console',
  'network',
  'eval',
  'wait',
] as const;
export type SideAction = (typeof sideActions)[number];

export interface SideAgent {
  id: string;
  name: string;
  /** Of an agent that has split its work: each part reads and works for itself. */
  part?: string;
}

/** Whose eyes and hands these are. */
export function workerOf({ id, part }: SideAgent): string {
  return part === undefined ? id : `${id}/${part}`;
}

export interface SideRequest {
  action: SideAction;
  agent: SideAgent;
  tab?: string;
  /** The agent named no tab: it is the one that it looked at or worked in last. */
  stays?: boolean;
  /** "global" unless said otherwise. */
  space?: string;
  url?: string;
  newTab?: boolean;
  show?: boolean;
  chat?: string;
  query?: string;
  /** What is found is for a step; the agent doesn't read it. */
  forStep?: boolean;
  full?: boolean;
  /** The field to read; `allowed`: the `closedField` that the person lets the agent read. */
  ref?: string;
  allowed?: string;
  expression?: string;
  pattern?: string;
  errorsOnly?: boolean;
  limit?: number;
  requestId?: string;
  pace?: number;
  motion?: MotionStyle;
  maxEdge?: number;
  /** For a picture: those of the page's `texts` that hold a secret. */
  masked?: string[];
  region?: { x: number; y: number; width: number; height: number };
  wait?: SideWait;
  /** In Secure mode: all that the agent may reach. */
  web?: OpenWeb;
  steps?: SideStep[];
}
