import type { Agent } from '../../common/records/agent.ts';
import type { SplitFork } from '../../common/records/split.ts';
import type { SplitFacts } from '../../common/records/split-facts.ts';
import type { SessionRef, SystemPrompt, ToolSpec } from '../engines/contract/engine-request.ts';
import type { TurnRoute } from '../turns/route/turn-route.ts';

/** A part's turn that is about to start, and asks what it begins with. */
export interface SeedRequest {
  agent: Agent;
  facts: SplitFacts;
  runId: string;
  route: TurnRoute;
  system: SystemPrompt;
  tools: ToolSpec[];
  /** The part's working folder. */
  cwd: string;
}

/**
 * What a part begins with. Every engine's new session is opened from the ledger of its thread, so a record that was
 * copied there (`ledger.fork`) reaches the model by itself.
 */
export interface SplitSeed {
  how: SplitFork['how'];
  /** The fork of the origin's session `parentRef` that the part goes on in. */
  session?: SessionRef & { parentRef: string };
}
