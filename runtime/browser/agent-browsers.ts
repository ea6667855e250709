import type { Page } from 'playwright-core';
import type { BrowserTab } from '../../common/records/live-view.ts';
import type { TotpParams } from '../security/secrets/totp/totp-key.ts';
import type { BrowserChange, BrowserSession, BrowserView } from './sessions/browser-session.ts';
import type { BrowserStep, StepOptions, StepPoint } from './steps/browser-step.ts';
import type { BrowserTakeovers } from './takeover/browser-takeovers.ts';

/** Where the agent works when it calls: the place it is woken in when a person hands its browser back. */
export interface BrowserUse {
  conversationId?: string;
  taskId?: string;
}

interface TabCall {
  tab?: string;
  use?: BrowserUse;
}

export interface PageState {
  tab: string;
  url: string;
  title: string;
  /** Secrets are masked. */
  snapshot: string;
  truncated: boolean;
  /** The page asks for a person. */
  humanCheck?: true;
}

/** A page against what the agent last saw of it. */
export interface PageReview extends PageState {
  changed: boolean;
  urlChanged: boolean;
  changes: { text: string; full: boolean; added: number; removed: number };
  /** The steps opened another tab, which this is about. */
  newTab?: true;
}

export interface BatchResult extends PageReview {
  done: number;
  total: number;
  /** Why the last step did not run to its end. */
  failure?: string;
  points: StepPoint[];
}

/** What `mark` keeps of a page, for `review`. */
export interface PageMark {
  url: string;
  text?: string;
  look?: { url: string; title: string };
  pages: ReadonlySet<Page>;
}

interface PageText {
  text: string;
  truncated: boolean;
  url: string;
  title: string;
}

/** The agents' own browsers. While a person holds one, all that its agent asks of it is refused. */
export interface AgentBrowsers {
  readonly takeovers: BrowserTakeovers;

  open(agentId: string, page: TabCall & { url: string; newTab?: boolean }): Promise<PageState>;
  /** The same for the person, whom no takeover keeps out. */
  openForPerson(agentId: string, url: string): Promise<void>;
  snapshot(agentId: string, call: TabCall): Promise<PageState>;
  batch(agentId: string, call: TabCall & StepOptions & { steps: BrowserStep[]; full?: boolean }): Promise<BatchResult>;
  screenshot(
    agentId: string,
    call: TabCall & { fullPage?: boolean },
  ): Promise<{ data: Uint8Array; mime: 'image/jpeg'; tab: string; url: string; title: string }>;
  extract(agentId: string, call: TabCall & { css?: string; maxChars?: number }): Promise<PageText & { tab: string }>;
  tabs(
    agentId: string,
    call: { close?: string; activate?: string; use?: BrowserUse },
  ): Promise<{ tabs: BrowserTab[]; downloads: string[] }>;
  fieldValue(
    agentId: string,
    call: TabCall & { ref: string },
  ): Promise<{ host: string; value: string; password: boolean }>;
  setupKeys(agentId: string, call: TabCall): Promise<{ host: string; keys: TotpParams[] }>;

  tabOf(agentId: string, tab?: string, use?: BrowserUse): Promise<{ session: BrowserSession; page: Page; tab: string }>;
  state(session: BrowserSession, page: Page): Promise<PageState>;
  mark(session: BrowserSession, page: Page): PageMark;
  review(session: BrowserSession, page: Page, mark: PageMark, full?: boolean): Promise<PageReview>;
  /** Learns what stands in the page's secret fields, before any of its text goes to the agent. */
  refreshHidden(session: BrowserSession, page: Page): Promise<void>;
  settle(page: Page): Promise<void>;

  isOpen(agentId?: string): boolean;
  /** Whose browser is open. */
  agents(): string[];
  onChange(watcher: (agentId: string, change: BrowserChange) => void): () => void;
  viewOf(agentId: string): BrowserView | undefined;
  close(agentId?: string): Promise<void>;
}
