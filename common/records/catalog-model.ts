import type { Effort } from '../models/effort-levels.ts';
import { type ModelTier, tierCosts } from '../models/model-tiers.ts';
import type { MediaFunction, ModelUse } from '../models/model-uses.ts';
import type { EngineKind } from '../models/providers.ts';

export interface ModelCaps {
  vision?: boolean;
  audioIn?: boolean;
  computerUse?: boolean;
  structuredOutput?: boolean;
  contextTokens?: number;
  /** Its local server passes on what it is told: it runs elsewhere. */
  passedOn?: boolean;
  /** What the person's own connection says the model is for. */
  uses?: ModelUse[];
}

/** US dollars per million tokens. */
export interface ListPrice {
  inputPerM: number;
  outputPerM: number;
}

/** One model of one connection. The catalog hands the same record to everybody: never change one. */
export interface CatalogModel {
  /** "<connection>:<model>". The connection is an entry of the settings section `providers`, or else the provider. */
  id: string;
  provider: string;
  /** The provider's name for it. */
  model: string;
  name: string;
  engine: EngineKind | 'fake';
  efforts: Effort[];
  defaultEffort?: Effort;
  caps: ModelCaps;
  tier: ModelTier;
  /** From 0 to 1. */
  relCost?: number;
  /** From 0 to 100, by our own judgement. */
  smarts?: number;
  /** From 0 to 100, by an independent index. */
  aaIndex?: number;
  note?: string;
  price?: ListPrice & { source: 'priors' | 'feed' };
  /** From -1 to 1, by work category or function. */
  strengths: Record<string, number>;
  /** At least one of its accounts is connected. */
  available: boolean;
  /** The accounts that list it. */
  accounts: string[];
  /** Those among them that cannot run it for now, with the reason. */
  refused?: Record<string, string>;
  functions?: MediaFunction[];
  /** How it is reached, as agents read it. */
  source?: string;
  /** On an older member of a family: the id of the newest. */
  newer?: string;
}

export function relativeCost(model: Pick<CatalogModel, 'relCost' | 'tier'>): number {
  return model.relCost ?? tierCosts[model.tier];
}

export function categoryStrength(model: Pick<CatalogModel, 'strengths'>, category: string): number {
  return model.strengths[category] ?? 0;
}

export function contextTokensOf({ caps: { contextTokens } }: CatalogModel): number | undefined {
  return contextTokens !== undefined && Number.isFinite(contextTokens) && contextTokens > 0 ? contextTokens : undefined;
}

/** A model that lists no accounts is served by every account of its provider. */
export function accountServes(account: { id: string; provider: string }, model: CatalogModel): boolean {
  const { provider, accounts, refused = {} } = model;
  if (account.provider !== provider || Object.hasOwn(refused, account.id)) return false;
  return accounts.length === 0 || accounts.includes(account.id);
}
