import { modeCategories } from '../records/mode.ts';
import type { Effort } from './effort-levels.ts';

/** The kinds of work in which models have strengths. */
export const workCategories = [...modeCategories, 'cheap-chat', 'decision', 'embeddings'] as const;

export type WorkCategory = (typeof workCategories)[number];

/** A model with this strength or less is never used for the category. */
export const neverStrength = -0.95;

export function isWorkCategory(value: unknown): value is WorkCategory {
  return workCategories.some((category) => category === value);
}

export function categoryWords(category: WorkCategory): string {
  return category.replaceAll('-', ' ');
}

export function categoryEffort(category: WorkCategory): Effort {
  if (category === 'video-animation' || category === 'manager-planner') return 'high';
  return category === 'cheap-chat' || category === 'decision' || category === 'embeddings' ? 'low' : 'medium';
}
