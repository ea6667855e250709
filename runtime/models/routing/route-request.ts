import type { Effort } from '../../../common/models/effort-levels.ts';
import type { ModelTier } from '../../../common/models/model-tiers.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import type { CostMode } from '../../../common/settings/choices.ts';

export const needKinds = ['stronger', 'cheaper', 'faster', 'vision', 'long_context'] as const;

export type NeedKind = (typeof needKinds)[number];

/** What an agent ran on, and what it asked for. */
export interface ModelStance {
  /** The model it asked for, else the one it is on; empty when there is neither. */
  modelId: string;
  effort?: Effort;
  category?: string;
  /** It asked for something: for a model only, for an effort only, or without `asked` for both. */
  explicit?: boolean;
  asked?: 'model' | 'effort';
  need?: { kind: NeedKind; from?: string };
  /** The model it is on, when it asked for another. */
  from?: string;
  /** Switch at once, not at the next context. */
  now?: boolean;
  /** The model it is on only stood in for another. */
  standIn?: boolean;
  /** Who asked for the effort, when not the agent itself: "subconscious" or "task". */
  by?: string;
  why?: string;
}

export type SplitNeed = 'check' | 'chain' | 'judgment';

/** What the hardest step of a part of split work asks for. */
export const splitNeeds: Record<SplitNeed, { effort: Effort; costMode: CostMode; floorTier?: ModelTier }> = {
  check: { effort: 'medium', costMode: 'economy', floorTier: 'small' },
  chain: { effort: 'high', costMode: 'balanced' },
  judgment: { effort: 'high', costMode: 'best' },
};

export interface RouteRequest {
  /** The runtime routes its own helper calls under the id `systemId`. */
  agent: Pick<Agent, 'id' | 'name' | 'mode' | 'template' | 'modelPolicy'>;
  conversationId?: string;
  taskId?: string;
  mode: Pick<Mode, 'category' | 'minTier'>;
  /** What the turn is about; the work category is guessed from it. */
  text?: string;
  previous?: ModelStance;
  /** True when the turn opens a new engine context, false when the session goes on. */
  boundary?: boolean;
  /** The accounts and models that failed in this turn. */
  exclude?: readonly string[];
  /** `listens`: the call only hears a recording, so a model that is kept from all other work may take it. */
  needs?: { vision?: boolean; computerUse?: boolean; structured?: boolean; tier?: ModelTier; listens?: boolean };
  /** The model that the person picked for this work. No other may do it. */
  picked?: string;
  /** That model is nearby, and the agent's others may not be. */
  apart?: boolean;
  /** Only models on this PC and in its network. */
  nearby?: boolean;
  /** On a member's PC: it serves an agent of the company, so it runs on what the company shares, as that agent does. */
  companys?: boolean;
  /** The person lets any model do it, whatever was chosen. */
  free?: boolean;
  /** `fresh`: the first turn of a part that starts from a brief. */
  split?: { splitId: string; fresh?: boolean; needs?: SplitNeed };
}
