import type { BrowserContext, Download, Page } from 'playwright-core';
import type { AgentView } from '../../../common/browser/agent-view.ts';
import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import type { SitePasses } from '../../../common/browser/site-passes.ts';
import type { ToldText } from '../../../common/browser/told-text.ts';
import type { ArrivingTabs } from './arriving-tabs.ts';
import type { BrowserLogs } from './browser-logs.ts';
import type { PageQuestions } from './page-questions.ts';

/** An agent's open browser. What belongs to a page goes with it. */
export interface BrowserSession {
  browserId: string;
  context: BrowserContext;
  tabIds: WeakMap<Page, string>;
  nextTab: number;
  /** The page that was used last, which people see; it may be closed. */
  active?: Page;
  /** The page in which each part of the agent works, by the part; the agent itself goes without a name. */
  hands: Map<string, Page>;
  /** The one that ended last is last. */
  endedParts: Set<string>;
  /** What the agent put before a person, such as an order that only they may send. They may come hours later. */
  leftForPerson: Set<Page>;
  /** Workspace paths of the newest downloads, oldest first. */
  downloads: string[];
  /** What became of downloads, each until the agent is told. */
  downloadNews: Map<Download, string>;
  questions: PageQuestions;
  /** What the agent last saw of a page: its masked snapshot, and its address and title then. */
  texts: WeakMap<Page, ToldText>;
  looks: WeakMap<Page, PageLook>;
  logs: WeakMap<Page, BrowserLogs>;
  hidden: HiddenBySite;
  /** What the agent may know of the page. Its own tabs are open to it, but a frame in one may show another site. */
  viewOf(page: Page): AgentView;
  passes: SitePasses;
  /** The site that the guard last held back, until the agent is told. */
  held?: string;
  /** The same, for a name that leads into the owner's own network. */
  ledInside?: string;
  /** The same, for a link that came by mail. */
  heldLink?: string;
  /** How many steps the person drives here right now. */
  personSteps: number;
  /** Tabs that its pages are opening. */
  arriving: ArrivingTabs;
  /** The window is on the screen. */
  shown: boolean;
}

export interface PageLook {
  url: ToldText;
  title: ToldText;
}

/** How a live view reaches an open browser. */
export interface BrowserView {
  context: BrowserContext;
  active?: Page;
  tabs: { page: Page; tab: string }[];
  shown: boolean;
  /** Secret fields of this page's sites have been filled, and a picture may show them. */
  hasSecrets(page: Page): boolean;
  /** It is on a site that is open to no turn that the agent has now. */
  isClosed(page: Page): boolean;
  questions: Pick<PageQuestions, 'forPerson' | 'answersUntil'>;
  /** Until its pages stay on the site of whoever holds it. */
  keptForHolder(): Promise<void>;
  /** The person turned to this page: the agent's next look at it is a whole one. */
  steer(page: Page): void;
  /** Makes the tab the one that the window shows. */
  turnTo(page: Page): Promise<void>;
  /** Brings the window to the screen, or takes it away. */
  onScreen(shown: boolean): Promise<void>;
  /** The person opens an address in the tab, whose page may be another then; no site is closed to them. */
  personOpen(page: Page, url: string): Promise<Page>;
  personStep<T>(step: () => Promise<T>): Promise<T>;
}

export type BrowserChange = 'open' | 'page' | 'close';
