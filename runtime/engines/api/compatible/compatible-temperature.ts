import type { Effort } from '../../../../common/models/effort-levels.ts';
import { anthropicTemperature } from '../anthropic/anthropic-models.ts';
import { clampTemperature } from '../clamp-temperature.ts';
import { openAiTemperature } from '../openai/openai-models.ts';

/** A model keeps its maker's rule, whichever server offers it. */
export function compatibleTemperature(
  model: string,
  temperature: number | undefined,
  effort: Effort,
): number | undefined {
  const name = model.toLowerCase();
  if (Number(/(?:^|\/)gemini-(\d+)/.exec(name)?.[1]) >= 3 || /(?:^|\/)kimi-/.test(name)) return undefined;
  if (/(?:^|[/.])claude-/.test(name)) return effort === 'none' ? anthropicTemperature(name, temperature) : undefined;
  const last = name.slice(name.lastIndexOf('/') + 1);
  return /^(?:gpt-|o\d)/.test(last) ? openAiTemperature(last, temperature) : clampTemperature(temperature, 2);
}
