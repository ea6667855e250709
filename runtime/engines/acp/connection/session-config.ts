import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asObject, asObjects, asText, isPlainObject } from '../../../../common/json.ts';
import type { Effort } from '../../../../common/models/effort-levels.ts';
import { parseEffort } from '../../../../common/models/effort-levels.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { ListedModel } from '../../contract/engine.ts';
import { nearestEffort } from '../../shared/nearest-effort.ts';

interface Choice {
  value: string;
  name: string;
}

/** The models and thinking levels of a session, as its agent announced them. */
export interface AcpSessionConfig {
  models: Choice[];
  model?: string;
  /** Absent when the model is set with `session/set_model`. */
  modelConfigId?: string;
  efforts: { value: string; effort: Effort }[];
  effort?: string;
  effortConfigId?: string;
}

interface ConfigSwitch {
  method: string;
  params: JsonObject;
  apply(answer: unknown): AcpSessionConfig;
}

const defaultModel = 'default';

export function readAcpConfig(answer: unknown, earlier: AcpSessionConfig = { models: [], efforts: [] }) {
  const { configOptions, models } = asObject(answer);
  const selects = asObjects(configOptions).filter(({ type = 'select', id }) => type === 'select' && asText(id));
  const select = (wanted: string) => selects.findLast(({ category, id }) => (category ?? id) === wanted);
  const [model, level] = [select('model'), select('thought_level')];
  const config: AcpSessionConfig = { ...earlier };
  if (model) {
    config.models = choices(model.options);
    config.model = asText(model.currentValue) || earlier.model;
    config.modelConfigId = asText(model.id);
  } else if (isPlainObject(models)) {
    config.models = choices(models.availableModels);
    config.model = asText(models.currentModelId) || earlier.model;
    config.modelConfigId = undefined;
  }
  if (level) {
    config.efforts = choices(level.options).flatMap(({ value, name }) => {
      const effort = parseEffort(value.toLowerCase()) ?? parseEffort(name.toLowerCase());
      return effort ? { value, effort } : [];
    });
    config.effort = asText(level.currentValue) || earlier.effort;
    config.effortConfigId = asText(level.id);
  }
  return config;
}

export function acpModelListing(config: AcpSessionConfig, label: string, vision: boolean, audioIn: boolean) {
  const efforts = config.efforts.length > 0 ? effortsOf(config) : ['none' as const];
  const defaultEffort = config.efforts.find(({ value }) => value === config.effort)?.effort;
  const unnamed = { value: defaultModel, name: firstChars(`${label} (default model)`, 200) };
  return (config.models.length > 0 ? config.models : [unnamed]).map(
    ({ value, name }): ListedModel => dropUndefined({ model: value, name, efforts, defaultEffort, vision, audioIn }),
  );
}

/** An agent that names no models has one, and says nothing of it. */
export function offersModel({ models }: AcpSessionConfig, model: string): boolean {
  return model === defaultModel || models.length === 0 || models.some(({ value }) => value === model);
}

/** The model that the session is on in that one's place. */
export function standsIn({ model: current }: AcpSessionConfig, model: string): string | undefined {
  return model === defaultModel || model === current ? undefined : current;
}

/** The next request on the way to that model and effort; nothing when none is left. */
export function acpModelSwitch(
  sessionId: string,
  config: AcpSessionConfig,
  model: string,
  effort: Effort,
): ConfigSwitch | undefined {
  const { modelConfigId, effortConfigId } = config;
  const setOption = (configId: string, value: string, preset: AcpSessionConfig): ConfigSwitch => ({
    method: 'session/set_config_option',
    params: { sessionId, configId, value },
    apply: (answer) => readAcpConfig(answer, preset),
  });
  if (model !== defaultModel && model !== config.model && config.models.some(({ value }) => value === model)) {
    if (modelConfigId) return setOption(modelConfigId, model, { ...config, model });
    return { method: 'session/set_model', params: { sessionId, modelId: model }, apply: () => ({ ...config, model }) };
  }
  const fitted = nearestEffort(effort, effortsOf(config));
  const level = config.efforts.find((one) => one.effort === fitted)?.value;
  if (!effortConfigId || level === undefined || level === config.effort) return undefined;
  return setOption(effortConfigId, level, { ...config, effort: level });
}

function effortsOf({ efforts }: AcpSessionConfig): Effort[] {
  return [...new Set(efforts.map(({ effort }) => effort))];
}

function choices(options: unknown): Choice[] {
  return asObjects(options)
    .flatMap((entry) => (Array.isArray(entry.options) ? asObjects(entry.options) : [entry]))
    .flatMap((entry) => {
      const value = asText(entry.value) || asText(entry.modelId);
      return value && value.length <= 200 ? { value, name: firstChars(asText(entry.name) || value, 200) } : [];
    })
    .slice(0, 200);
}
