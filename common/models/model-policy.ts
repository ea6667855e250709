import type { CostMode } from '../settings/choices.ts';
import type { Effort } from './effort-levels.ts';
import type { ModelTier } from './model-tiers.ts';

/** What the person wishes of the router, for all agents or for one. */
export interface ModelPolicy {
  /** A model's id or loose name. */
  pin?: string;
  effort?: Effort;
  floorTier?: ModelTier;
  ceilingTier?: ModelTier;
  costMode?: CostMode;
  prefer?: string[];
  avoid?: string[];
  /** Who pinned the model, or went back to none. `self`: the agent itself. */
  pinBy?: { name: string; at: number; self?: boolean };
}
