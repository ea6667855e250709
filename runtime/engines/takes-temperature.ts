import type { Effort } from '../../common/models/effort-levels.ts';
import { anthropicTemperature } from './api/anthropic/anthropic-models.ts';
import { compatibleTemperature } from './api/compatible/compatible-temperature.ts';
import { openAiTemperature } from './api/openai/openai-models.ts';

/** For texts to agents, where a model samples at its own setting. */
export const temperatureNote =
  'my thinking comes first, so a temperature goes only where it costs none: to the API and local models that take one (models.list marks them); Claude and Codex keep their own setting (older Claude models take one only without thinking, the newer ones none, Codex not at all) – there my drafts carry the variety';

/** Whether a turn's temperature would reach the model. */
export function takesTemperature(engineId: string, model: string, effort: Effort): boolean {
  if (engineId === 'compatible') return compatibleTemperature(model, 1, effort) !== undefined;
  if (engineId === 'openai') return openAiTemperature(model, 1, effort) !== undefined;
  if (engineId === 'anthropic') return anthropicTemperature(model, 1) !== undefined;
  return engineId === 'fake';
}
