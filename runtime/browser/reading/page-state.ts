import type { Page } from 'playwright-core';
import type { ToldText } from '../../../common/browser/told-text.ts';
import type { PageLook } from '../sessions/browser-session.ts';
import type { StepPoint } from '../steps/browser-step.ts';
import type { PageChanges } from './review-changes.ts';

/** Where the agent works when it calls: the place it is woken in when a person hands its browser back. */
export interface BrowserUse {
  conversationId?: string;
  taskId?: string;
  /** The turn, for whose people the agent goes on later. */
  runId?: string;
  /** Of an agent that has split its work: each part has a tab of its own in the browser that they share. */
  part?: string;
}

export interface PageState extends PageLook {
  tab: string;
  snapshot: ToldText;
  truncated: boolean;
  /** The page asks for a person. */
  humanCheck?: true;
}

/** A page against what the agent last saw of it. */
export interface PageReview extends PageState {
  changed: boolean;
  urlChanged: boolean;
  changes: PageChanges;
  /** The steps opened another tab, which this is about. */
  newTab?: true;
}

export interface BatchResult extends PageReview {
  done: number;
  total: number;
  /** Why the last step did not run to its end. */
  failure?: string;
  /** It may have had its effect all the same. */
  mayHaveRun?: boolean;
  points: StepPoint[];
}

/** A page as it was before something happened to it. */
export interface PageMark {
  url: ToldText;
  text?: ToldText;
  look?: PageLook;
  pages: ReadonlySet<Page>;
  /** Whose steps it is kept for. */
  part?: string;
}
