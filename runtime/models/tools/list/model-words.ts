import type { Effort } from '../../../../common/models/effort-levels.ts';
import { effortLevels } from '../../../../common/models/effort-levels.ts';
import type { WorkCategory } from '../../../../common/models/work-categories.ts';
import { categoryWords, workCategories } from '../../../../common/models/work-categories.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { categoryStrength } from '../../../../common/records/catalog-model.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { takesTemperature } from '../../../engines/takes-temperature.ts';

// The pieces of the texts that describe models to agents.

export function idWithName({ id, name, model }: CatalogModel): string {
  return name.toLowerCase() === model.toLowerCase() ? id : `${id} (${name})`;
}

export function listPriceText({ price }: CatalogModel): string | undefined {
  return price && [price.inputPerM, price.outputPerM].map((usd) => `$${Number(usd.toFixed(2))}`).join('/');
}

export function temperatureNote({ engine, model, efforts }: CatalogModel): string | undefined {
  const neverThinks = efforts.length > 0 && efforts.every((effort) => effort === 'none');
  return takesTemperature(engine, model, neverThinks ? 'none' : 'medium') ? 'takes temperature' : undefined;
}

export function signedValue(value: number): string {
  const size = Math.abs(value).toFixed(2);
  return `${value < 0 && size !== '0.00' ? '-' : '+'}${size}`;
}

export function effortRange(efforts: readonly Effort[]): string | undefined {
  const levels = effortLevels.filter((level) => efforts.includes(level));
  const isRun = levels.length > 2 && ` ${effortLevels.join(' ')} `.includes(` ${levels.join(' ')} `);
  return isRun ? `${levels[0]}–${levels.at(-1)}` : levels.join(', ') || undefined;
}

/** What else the model is good and bad at. */
export function strengthsLine(model: CatalogModel, listed: WorkCategory): string | undefined {
  const others = workCategories.filter((category) => ![listed, 'decision', 'embeddings'].includes(category));
  const extremes = (word: string, sign: 1 | -1) => {
    const size = (category: WorkCategory) => sign * categoryStrength(model, category);
    const named = others
      .filter((category) => size(category) >= 0.3)
      .sort((a, b) => size(b) - size(a) || compareText(a, b))
      .slice(0, 3)
      .map((category) => `${categoryWords(category)} ${signedValue(categoryStrength(model, category))}`);
    return named.length > 0 ? [`${word}: ${named.join(', ')}`] : [];
  };
  return [...extremes('strong', 1), ...extremes('weak', -1)].join(' · ') || undefined;
}
