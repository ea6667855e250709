/** Weakest to strongest. */
export const modelTiers = ['local', 'small', 'strong', 'frontier'] as const;

export type ModelTier = (typeof modelTiers)[number];

/** The relative cost of a model of which nothing better is known. */
export const tierCosts: Record<ModelTier, number> = { local: 0, small: 0.05, strong: 0.3, frontier: 0.6 };

export function isModelTier(value: unknown): value is ModelTier {
  return modelTiers.some((tier) => tier === value);
}

/** "any" and no tier lie below every tier. */
export function tierIndex(tier: ModelTier | 'any' | undefined): number {
  return tier === undefined || tier === 'any' ? -1 : modelTiers.indexOf(tier);
}
