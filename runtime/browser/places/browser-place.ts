import type { ToldText } from '../../../common/browser/told-text.ts';
import type { MotionStyle } from '../../../common/pointer/timed-point.ts';
import type { Yes } from '../../security/gate/yes.ts';
import type { ToolStep } from '../act/step-fields.ts';
import type { PageFacts } from '../tools/tab-report.ts';
import type { PageCondition } from '../waits/wait-for-page.ts';

export const wheres = ['own', 'chat', 'global'] as const;
/** The agent's own browser, the area of its chat in the app's window, or the person's own pane there. */
export type Where = (typeof wheres)[number];

export interface PageText extends PageFacts {
  text: ToldText;
}

export interface LogWish {
  pattern?: string;
  errorsOnly?: boolean;
  limit?: number;
}

export interface FieldWish {
  ref: string;
  tab?: string;
  allowed?: string;
}

export interface StepsCall {
  steps: readonly ToolStep[];
  tab?: string;
  motion?: MotionStyle;
  full?: boolean;
  /** To the call as a whole. What a step sends or pays has a yes of its own. */
  yes: Yes;
}

export interface StepsDone extends PageText {
  done: number;
  total: number;
  /** Why the last step did not run to its end. */
  failure?: string;
  /** It may have had its effect all the same. */
  mayHaveRun?: boolean;
  /** The rest would have taken too long for one call. */
  timeUp?: boolean;
  /** Missing where nobody compares. */
  changed?: boolean;
  urlChanged?: boolean;
  /** The steps opened another tab, which this is about. */
  newTab?: boolean;
  /** The text is the whole page. */
  full?: boolean;
}

export interface WaitedPage extends PageText {
  met: boolean;
  changed?: boolean;
  /** Why it was not met, where that is known. */
  error?: string;
}

/** Where an agent works on web pages. The tools say the same of every place. */
export interface BrowserPlace {
  /** One wait may take. */
  readonly longestWaitMs: number;
  open(page: { url: string; newTab?: boolean; tab?: string }): Promise<PageText>;
  snapshot(tab?: string): Promise<PageText>;
  /** The note says how the picture's points lie on the page. */
  screenshot(wish: {
    tab?: string;
    fullPage?: boolean;
  }): Promise<PageFacts & { mime: string; dataBase64: string; note?: string }>;
  /** All of it, which is masked before a part of it is shown. */
  extract(wish: { tab?: string; css?: string }): Promise<PageText>;
  /** `allowed`: the `closedField` that the person lets the agent read. */
  field(wish: FieldWish): Promise<PageText & { closedField?: string }>;
  find(query: string, tab?: string): Promise<PageText & { matches?: number }>;
  console(wish: LogWish, tab?: string): Promise<PageText & { count?: number }>;
  network(wish: LogWish & { requestId?: string }, tab?: string): Promise<PageText>;
  evaluate(expression: string, tab?: string): Promise<PageText & { truncated?: boolean }>;
  tabs(wish: { close?: string; activate?: string }): Promise<{ lines: string[]; structured: object }>;
  wait(wish: {
    condition: PageCondition;
    timeoutMs: number;
    tab?: string;
    full?: boolean;
    signal: AbortSignal;
  }): Promise<WaitedPage>;
  steps(call: StepsCall): Promise<StepsDone>;
  /** Fails when what was read is not for the agent any more. */
  checkHands(): void;
}

export type Wish<Name extends Exclude<keyof BrowserPlace, 'longestWaitMs'>> = Parameters<BrowserPlace[Name]>[0];
