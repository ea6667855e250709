import type { AgentView } from '../../../common/browser/agent-view.ts';
import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import type { PageServer } from '../../../common/browser/side-answer.ts';
import type { ToldText } from '../../../common/browser/told-text.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { ConsoleLog } from '../logs/console-log.ts';
import type { NetworkLog } from '../logs/network-log.ts';
import type { DevtoolsSession } from './devtools-session.ts';

/** What the pages of a tab wrote to its console and asked of the network, those that are gone among them. */
export interface PageLog {
  text(options: { pattern?: string; errorsOnly?: boolean; limit?: number }, view: AgentView): ToldText;
}

export interface PageDialog {
  /** "alert", "confirm", "prompt" or "beforeunload". */
  type: string;
  message: string;
}

export interface ShownElement {
  role: string;
  name: string;
  /** In which it is. */
  frame?: string;
}

/** One of the person's tabs, as agents and other devices work in it. */
export interface SideTab {
  readonly id: string;
  readonly cdp: DevtoolsSession;
  /** What stands in its secret fields. */
  readonly hidden: HiddenBySite;
  readonly console: ConsoleLog;
  readonly network: NetworkLog;
  /** Grows with each new document. */
  readonly doc: number;
  /** It is the answer to a form: loading it again would send that again. */
  readonly answersForm: boolean;
  /** Where its document came from, when that is known. */
  readonly server?: PageServer;
  readonly navigating: boolean;
  /** Whoever loads another document here sets it to false first. */
  domReady: boolean;
  dialog?: PageDialog;
  /** When somebody last pressed or entered something in it, an agent too; 0 for never. */
  usedAt: number;
  /** When an agent or a guest last did. */
  othersAt: number;
  /** When the person last typed into the document that it shows; 0 for never. */
  readonly writtenAt: number;
  /**
   * Its address would not bring back what is there: somebody has entered something, or it answers a form. So it is while
   * nobody knows.
   */
  readonly isOnlyCopy: boolean;
  /** When the person last used it, here or on another device; 0 for never. */
  personAt: number;
  /** When somebody on another device last used it. */
  watcherAt: number;
  /** Of this document's outlines, with what they showed. */
  readonly refs: Map<string, ShownElement>;
  /** Where each agent's pointer is. */
  readonly cursors: Map<string, Point>;
  personActive(withinMs?: number): boolean;
  refreshHidden(): Promise<void>;
  /** Each gives the function that ends it. */
  onEvent(listener: () => void): () => void;
  onMutation(listener: () => void): () => void;
  /** Counts those who need to hear of changes of the page. */
  watch(on: boolean): void;
  /**
   * A key ("char" for any that types one) or "wheel" of an agent is on its way, and the page will tell of it as if it were
   * the person's. Gives what to call with the page's answer, or without one. Agents' mouse needs none of it: its `twist`
   * is 1.
   */
  agentSends(what: string): (answered: boolean) => void;
  setPicking(on: boolean): Promise<boolean>;
  /** The person's element picker rests while others act. */
  holdPicking(hold: boolean): Promise<void>;
  dispose(): void;
}
