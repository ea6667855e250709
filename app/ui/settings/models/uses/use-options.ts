import { billingClass, isPaidAccount } from '../../../../../common/models/accounts/billing-class.ts';
import { accountReady } from '../../../../../common/models/accounts/blocked.ts';
import { loginMediaOption } from '../../../../../common/models/login-media-options.ts';
import { fitTexts } from '../../../../../common/models/memory-fit.ts';
import type { ModelUse } from '../../../../../common/models/model-uses.ts';
import { canBeOff } from '../../../../../common/models/model-uses.ts';
import { modelsForUse } from '../../../../../common/models/models-for-use.ts';
import { isMediaProvider, providerName } from '../../../../../common/models/providers.ts';
import { socketVoiceOf } from '../../../../../common/models/realtime-voices.ts';
import type { SpeechModelOffer } from '../../../../../common/models/speech-model-offers.ts';
import { toldApart } from '../../../../../common/named.ts';
import { type Account, hasKey } from '../../../../../common/records/account.ts';
import type { CatalogModel } from '../../../../../common/records/catalog-model.ts';
import { accountServes } from '../../../../../common/records/catalog-model.ts';
import type { ModelUseEntry } from '../../../../../common/records/model-use-entry.ts';
import type { Settings } from '../../../../../common/settings/settings.ts';
import { dayAndTime } from '../../../../../common/time/format-time.ts';
import { resolveZone } from '../../../../../common/time/zone.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import type { SelectOption } from '../../../controls/select/option-list.tsx';
import { pcText } from '../../../foundation/pc-text.ts';
import { localModelOption, localModelsFor } from './local-models.ts';

// What the two selects of a use offer.

export interface UseFacts {
  accounts: readonly Account[];
  models: readonly CatalogModel[];
  speechModels: readonly SpeechModelOffer[];
  settings: Pick<Settings, 'routing' | 'providers' | 'voice'>;
}

export const otherModel = 'other…';

const paidUseOff = 'Billed per use, and paid use is off – turn it on in settings.json: routing.allowPaidFallback';

/** An account's id, "this-pc", "off", or empty for none. */
export function providerOfEntry({ kind, accountId = '' }: ModelUseEntry): string {
  return kind === 'off' || kind === 'this-pc' ? kind : kind === 'none' ? '' : accountId;
}

export function providerOptions(entry: ModelUseEntry, facts: UseFacts): SelectOption[] {
  const { use, kind, accountId } = entry;
  const serving = facts.accounts
    .filter((account) => accountModels(entry, account, facts).length > 0 || allowsFreeName(use, account, facts))
    .sort((a, b) => a.label.localeCompare(b.label, 'en', { numeric: true }));
  const barred = (account: Account) =>
    use === 'voice' && isPaidAccount(account) && !facts.settings.routing.allowPaidFallback;
  const names = toldApart(serving, ({ label }) => label, [
    ({ provider }) => providerName(provider),
    ({ email }) => email,
    ({ baseUrl }) => tryParseUrl(baseUrl ?? '')?.host,
    ({ createdAt }) => `since ${dayAndTime(createdAt, resolveZone(), Date.now())}`,
  ]);
  const options: (SelectOption | false)[] = [
    kind === 'none' && { value: '', label: 'None' },
    ...serving.map((account, index) => ({
      value: account.id,
      label: names[index] ?? account.label,
      ...(barred(account) && { disabled: true, hint: paidUseOff }),
    })),
    accountId !== undefined &&
      !serving.some(({ id }) => id === accountId) && {
        value: accountId,
        label: facts.accounts.find(({ id }) => id === accountId)?.label ?? accountId,
      },
    entry.thisPc === true && { value: 'this-pc', label: pcText('This PC') },
    canBeOff(use) && { value: 'off', label: 'Off' },
  ];
  return options.filter((option) => option !== false);
}

export function modelOptions(entry: ModelUseEntry, provider: string, facts: UseFacts): SelectOption[] {
  const { use, modelId, name } = entry;
  const isCurrent = provider === providerOfEntry(entry);
  if (provider === '' || provider === 'off') return [{ value: provider, label: provider ? 'Off' : 'None' }];
  if (provider === 'this-pc') {
    const dictation =
      use === 'voice' ? facts.accounts.flatMap((account) => planOptions({ ...entry, use: 'stt' }, account)) : [];
    // What hears may be no model of this PC.
    const unlisted = use === 'voice' && isCurrent && !modelId;
    const local = [
      ...(unlisted ? [{ value: 'local', label: pcText(name || 'This PC') }] : []),
      ...dictation.filter(({ value }) => value === 'codex').slice(0, 1),
      ...localModelsFor(use, facts).map(localModelOption),
    ];
    return local.length > 0
      ? local
      : [{ value: 'local', label: pcText((isCurrent && name) || 'This PC'), hint: fitWord(entry, 'local') }];
  }
  const account = facts.accounts.find(({ id }) => id === provider);
  const listed = account ? accountModels(entry, account, facts) : [];
  if (isCurrent && modelId && !listed.some(({ value }) => value === modelId))
    listed.unshift({ value: modelId, label: name ?? modelId });
  if (account && allowsFreeName(use, account, facts))
    listed.push({ value: otherModel, label: 'Other…', hint: 'A model name the server does not list' });
  return listed;
}

/** What stands before the colon of the account's model ids. */
export function routingKeyOf({ id, provider }: Account, { settings }: UseFacts): string {
  return Object.hasOwn(settings.providers ?? {}, id) ? id : provider;
}

/** A live call names its account, not its connection. */
export function storedValue(use: ModelUse, provider: string, value: string, { models }: UseFacts): string {
  if (use !== 'voice' || provider === 'this-pc') return value;
  return `${provider}:${models.find(({ id }) => id === value)?.model ?? value.slice(value.indexOf(':') + 1)}`;
}

function accountModels(entry: ModelUseEntry, account: Account, facts: UseFacts): SelectOption[] {
  const listed = modelsForUse(entry.use, facts.models)
    .filter((model) => accountServes(account, model))
    .map(({ id, name, model }) => ({ value: id, label: name || model, hint: fitWord(entry, id) }));
  const isKeyed = account.enabled && hasKey(account);
  const live = entry.use === 'voice' && listed.length === 0 && isKeyed && socketVoiceOf(account.provider)?.model;
  return live
    ? [{ value: `${routingKeyOf(account, facts)}:${live}`, label: live }]
    : [...planOptions(entry, account), ...listed];
}

function planOptions({ use, kind, accountId, name }: ModelUseEntry, account: Account): SelectOption[] {
  const value = account.provider;
  if (!accountReady(account) || account.auth !== 'cli' || billingClass(account) !== 'plan') return [];
  if (use === 'work') {
    const best = 'Best for each turn';
    return [
      kind === 'plan' && accountId === account.id
        ? { value, label: `${name} · each turn`, hint: best }
        : { value, label: best },
    ];
  }
  if (use === 'stt' && value === 'codex') return [{ value, label: 'ChatGPT dictation', hint: 'On the ChatGPT plan' }];
  const option = loginMediaOption(use, value);
  return option ? [option] : [];
}

function allowsFreeName(use: ModelUse, { id, enabled, provider }: Account, { settings }: UseFacts): boolean {
  if (!enabled || !Object.hasOwn(settings.providers ?? {}, id)) return false;
  if (provider === 'decision-api') return use === 'decision';
  if (isMediaProvider(provider)) return !['work', 'decision', 'embeddings', 'voice'].includes(use);
  if (provider === 'anthropic') return use === 'work' || use === 'decision';
  if (use === 'video' || use === 'music' || use === 'sound') return provider === 'google';
  return use !== 'voice' || ['openai', 'compatible', 'google'].includes(provider);
}

function fitWord({ choices }: ModelUseEntry, value: string): string | undefined {
  const fit = choices.find((choice) => choice.value === value)?.fit;
  return fit && pcText(fitTexts[fit]);
}
