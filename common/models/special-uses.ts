import type { CatalogModel } from '../records/catalog-model.ts';
import { categoryStrength } from '../records/catalog-model.ts';
import { neverStrength, workCategories } from './work-categories.ts';

const otherThanWork: readonly string[] = ['decision', 'embeddings'];

/** What a specialist model is for; nothing for a model that can do an agent's work. */
export function specialUses(model: CatalogModel): string[] | undefined {
  const { functions = [], strengths } = model;
  const isFit = (category: string) => categoryStrength(model, category) > neverStrength;
  const works = workCategories.some((category) => !otherThanWork.includes(category) && isFit(category));
  if (works && functions.length === 0) return undefined;
  return [...new Set([...functions, ...otherThanWork.filter((category) => category in strengths && isFit(category))])];
}
