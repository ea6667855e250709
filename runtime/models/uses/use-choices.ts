import { dropUndefined } from '../../../common/columns.ts';
import { billingClass } from '../../../common/models/accounts/billing-class.ts';
import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import { loginMediaLabel, loginMediaOptions } from '../../../common/models/login-media-options.ts';
import { fitTexts, ramFit, ramForModelName } from '../../../common/models/memory-fit.ts';
import type { ModelUse } from '../../../common/models/model-uses.ts';
import { canBeOff, functionOfUse } from '../../../common/models/model-uses.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { isLocalProvider } from '../../../common/models/providers.ts';
import { socketVoiceOf } from '../../../common/models/realtime-voices.ts';
import type { SpeechModelOffer } from '../../../common/models/speech-model-offers.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { UseChoice } from '../../../common/records/model-use-entry.ts';

export const localEmbeddingName = 'MiniLM-L12 multilingual';

const localEmbeddingMb = 500;
const maxCatalogChoices = 40;

/** What the choices of all uses are made from. */
export interface ChoiceFacts {
  /** The switched-on ones. */
  accounts: Account[];
  models: CatalogModel[];
  speechModels: SpeechModelOffer[];
  totalRamMb: number;
  embedsLocally: boolean;
  /** The local speech engine runs on this PC. */
  speaksLocally: boolean;
  /** The part of a model's id that names the account's connection. */
  connectionOf(account: { id: string; provider: string }): string;
}

/** Two accounts can offer the same choice; it is listed once. */
export function useChoices(use: ModelUse, facts: ChoiceFacts): UseChoice[] {
  const choices = [
    { value: 'auto', label: 'Nothing picked: what is there' },
    ...(canBeOff(use) ? [{ value: 'off', label: 'Off' }] : []),
    ...planChoices(use, facts),
    ...thisPcChoices(use, facts),
    ...modelsForUse(use, facts.models)
      .slice(0, maxCatalogChoices)
      .map((model) => catalogChoice(model, facts)),
    ...(use === 'voice' ? realtimeChoices(facts) : []),
  ];
  return choices.filter(({ value }, place) => choices.findIndex((other) => other.value === value) === place);
}

function planChoices(use: ModelUse, { accounts }: ChoiceFacts): UseChoice[] {
  const plans = accounts.filter((account) => isCliProvider(account.provider) && billingClass(account) === 'plan');
  if (use === 'work')
    return plans.map(({ provider, label }) => ({ value: provider, label: `${label}: its best model for each turn` }));
  const option = loginMediaOptions[use];
  const chatGpt = use === 'stt' ? plans.find((plan) => plan.provider === 'codex' && accountReady(plan)) : undefined;
  return [
    ...(option && plans.some(({ provider }) => provider === option.value)
      ? [{ value: option.value, label: loginMediaLabel(option) }]
      : []),
    ...(chatGpt ? [{ value: 'codex', label: 'ChatGPT dictation', note: chatGpt.label }] : []),
  ];
}

function thisPcChoices(use: ModelUse, { speechModels, embedsLocally, totalRamMb }: ChoiceFacts): UseChoice[] {
  if (use === 'voice')
    return [{ value: 'local', label: 'This PC: hears with Speech to text, speaks with Text to speech' }];
  if (use === 'embeddings' && embedsLocally) {
    const fit = ramFit(localEmbeddingMb, totalRamMb);
    return [{ value: 'local', label: localEmbeddingName, fit, note: `this PC · ${fitTexts[fit]}` }];
  }
  const models = speechModels
    .filter(({ purpose }) => purpose === use)
    .map(({ id, label, fit, installed, downloadMb }) => ({
      value: id,
      label,
      fit,
      note: `${installed ? 'on this PC' : `${downloadMb} MB download`} · ${fitTexts[fit]}`,
    }));
  return functionOfUse(use) === 'tts' ? [...models, { value: 'local', label: "This PC's voice" }] : models;
}

function catalogChoice(model: CatalogModel, { accounts, totalRamMb }: ChoiceFacts): UseChoice {
  const ramMb = isLocalProvider(model.provider) ? ramForModelName(model.model) : undefined;
  const fit = ramMb === undefined ? undefined : ramFit(ramMb, totalRamMb);
  const label = accounts.find((account) => accountServes(account, model))?.label;
  const note = [label, fit && fitTexts[fit]].filter(Boolean).join(' · ');
  return dropUndefined({ value: model.id, label: model.name || model.model, note: note || undefined, fit });
}

function realtimeChoices({ accounts, connectionOf }: ChoiceFacts): UseChoice[] {
  return accounts.flatMap((account) => {
    const model =
      account.auth === 'api_key' || account.auth === 'env' ? socketVoiceOf(account.provider)?.model : undefined;
    return model ? [{ value: `${connectionOf(account)}:${model}`, label: model, note: account.label }] : [];
  });
}
