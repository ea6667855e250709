import type { BrowserUse } from '../agent-browsers.ts';

export interface TakeoverEnd {
  agentId: string;
  /** "closed": the browser ended while a person held it. */
  reason: 'hand_back' | 'closed';
  wake: boolean;
  /** Where the agent last used its browser. */
  context?: BrowserUse;
  /** What the person typed into password fields, for the vault. */
  passwords: { host: string; value: string }[];
}

/** Which agents' browsers a person holds. */
export interface BrowserTakeovers {
  state(agentId: string): { since: number; waiting: boolean } | undefined;
  active(agentId: string): boolean;
  /** False when one runs already. */
  start(agentId: string): boolean;
  /** Fails while a person holds the browser. Every call of the agent begins here. */
  guard(agentId: string, use?: BrowserUse): void;
  keep(agentId: string, host: string, passwords: readonly string[]): void;
  end(agentId: string, wake?: boolean): boolean;
  /** The browser ended. */
  forget(agentId: string, reason: 'closed' | 'shutdown'): void;
  onEnd(listener: (end: TakeoverEnd) => void): () => void;
}
