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
  /** Who set the pin or took it away, and when; `self`: the agent did. */
  pinBy?: { name: string; at: number; self?: boolean };
}
