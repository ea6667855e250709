import type { Effort } from '../models/effort-levels.ts';
import type { WorkCategory } from '../models/work-categories.ts';
import type { CatalogModel } from './catalog-model.ts';

/** The router's answer: what a turn runs on, and why. */
export interface Route {
  /** The catalog's id. */
  modelId: string;
  engine: CatalogModel['engine'];
  accountId: string;
  effort: Effort;
  category: WorkCategory;
  /** One line for the run log. */
  reason: string;
  /** What decided the model. "fallback": a pinned model could not run. */
  by: 'request' | 'previous' | 'pin' | 'fallback' | 'rules';
  effortBy: 'request' | 'agent' | 'previous' | 'default';
  /** It only stands in for the model that the agent runs on, or that the rules would pick. */
  standIn?: true;
  /** What else the work's words may reach: that model alone, or whatever stays on this PC and in its network. */
  bound?: 'model' | 'nearby';
  /** The turn has a context of its own, for its words stay nearby while the agent's other work may go further. */
  apart?: boolean;
  /** Up to three other models, best first. */
  alternatives: string[];
}
