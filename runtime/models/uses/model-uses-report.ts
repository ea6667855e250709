import { dropUndefined } from '../../../common/columns.ts';
import { billingClass } from '../../../common/models/accounts/billing-class.ts';
import { accountReady } from '../../../common/models/accounts/blocked.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import { loginMediaLabel, loginMediaOptions } from '../../../common/models/login-media-options.ts';
import { fitTexts, ramFit, ramForModelName } from '../../../common/models/memory-fit.ts';
import { canBeOff, functionOfUse, type ModelUse, modelUses } from '../../../common/models/model-uses.ts';
import { modelsForUse } from '../../../common/models/models-for-use.ts';
import { isLocalProvider } from '../../../common/models/providers.ts';
import { socketVoiceOf } from '../../../common/models/realtime-voices.ts';
import { routingOf, sttViaPlan } from '../../../common/models/routing-choice.ts';
import type { SpeechModelOffer } from '../../../common/models/speech-model-offers.ts';
import type { Ability, AbilityId } from '../../../common/records/ability.ts';
import { type Account, hasKey } from '../../../common/records/account.ts';
import { accountServes, type CatalogModel } from '../../../common/records/catalog-model.ts';
import { generalModeKey } from '../../../common/records/mode.ts';
import type { ModelUseEntry, UseChoice } from '../../../common/records/model-use-entry.ts';
import type { Route } from '../../../common/records/route.ts';
import { voiceEngineLabels } from '../../../common/records/voice-offer.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { planLoginAccount } from '../../media/hearing/plan-login.ts';
import { leadingLogin, listenerReady } from '../../media/hearing/stt-ways.ts';
import { type GenerationKind, generationKinds } from '../../media/making/generation-kinds.ts';
import { type GenerationRoutes, generationRoutes } from '../../media/making/routes/generation-routes.ts';
import { mediaRoute } from '../../media/making/routes/media-route.ts';
import type { Services } from '../../services.ts';
import { abilitiesReport } from '../abilities/abilities-report.ts';
import { firstUsable } from '../abilities/ability-facts.ts';
import { isDecisionEntry } from '../catalog/entries/model-functions.ts';
import { listenOptions } from '../helper-calls/listen-options.ts';
import { routeRuntimePrompt } from '../helper-calls/route-runtime-prompt.ts';
import { helperAgent } from '../routing/helper/helper-agent.ts';
import { accountAccess } from '../routing/pool/account-access.ts';
import type { RouteRequest } from '../routing/route-request.ts';
import { realtimeRoute } from '../voices/realtime-route.ts';
import { voiceCandidates } from '../voices/voice-candidates.ts';
import { decisionRoute } from './decision-route.ts';
import { embeddingPaidNote, embeddingRoute } from './embedding-route.ts';
import { hardwareFacts, localVoiceOffer } from './local-speech-offers.ts';

const planName = 'ChatGPT dictation';
const codexHereNote =
  'Codex is signed in on this PC – Use it under the plans above and dictation goes through the ChatGPT plan';

const anyAgent = { ...helperAgent, id: 'ag_uses', name: 'Any agent' };
const localEmbeddingName = 'MiniLM-L12 multilingual';

const localEmbeddingMb = 500;
const maxCatalogChoices = 40;

/** What a use comes down to. Its state follows from the rest, unless it is given. */
export type Resolution = Omit<ModelUseEntry, 'use' | 'stored' | 'state' | 'choices'> &
  Partial<Pick<ModelUseEntry, 'state'>>;

const listingWaitMs = 2 * secondMs;

/** For each use of models: what serves it right now, and what the person can pick. */
export async function modelUsesReport(services: Services): Promise<ModelUseEntry[]> {
  const { settings, accounts, catalog } = services;
  // An account that was added a moment ago belongs into the answer.
  await waitAtMost(listingWaitMs, catalog.flush());
  const { routing, providers = {} } = settings.get();
  const facts: ChoiceFacts = {
    accounts: accounts.list().filter(({ enabled }) => enabled),
    models: catalog.list(),
    speechModels: services.localSpeech.offers(),
    totalRamMb: hardwareFacts().totalRamMb,
    embedsLocally: services.vectors.localPossible(),
    speaksLocally: services.localSpeech.runsHere(),
    connectionOf: ({ id, provider }) => (Object.hasOwn(providers, id) ? id : provider),
  };
  const abilities = abilitiesReport(services);
  const entries = await Promise.all(
    modelUses.map(async (use) => {
      const stored = routingOf(routing, use);
      const resolution = withAbility(use, stored, await resolveUse(services, use, stored, facts), abilities);
      return dropUndefined<ModelUseEntry>({
        use,
        stored,
        state: stateOf(resolution),
        ...resolution,
        choices: useChoices(use, facts),
      });
    }),
  );
  return voiceOfThisPc(entries);
}

function resolveUse(
  services: Services,
  use: ModelUse,
  stored: string,
  facts: ChoiceFacts,
): Resolution | Promise<Resolution> {
  if (isMakingUse(use)) return resolveMaking(services, use, stored, facts);
  if (stored === 'off') return { kind: 'off' };
  switch (use) {
    case 'work':
      return resolveWork(services, stored);
    case 'decision':
      return resolveDecision(services, stored);
    case 'stt':
      return resolveStt(services, stored, facts);
    case 'embeddings':
      return resolveEmbeddings(services, stored, facts);
    case 'voice':
      return resolveVoice(services, stored, facts);
  }
}

function resolveEmbeddings(
  services: Services,
  stored: string,
  { embedsLocally, connectionOf }: ChoiceFacts,
): Resolution {
  const thisPc = embedsLocally;
  if (stored === 'auto') return { kind: 'off', thisPc };
  const target = embeddingRoute(services, thisPc);
  if (!target) return { kind: 'none', thisPc, gone: stored, note: embeddingPaidNote(services, thisPc) };
  if (target.kind === 'local') return { kind: 'this-pc', thisPc, modelId: 'local', name: localEmbeddingName };
  const { accountId, provider, model } = target;
  const modelId = `${connectionOf({ id: accountId, provider })}:${model}`;
  return { kind: 'model', thisPc, accountId, modelId, name: model };
}

function stateOf({ kind, action }: Resolution): ModelUseEntry['state'] {
  if (action || kind === 'none') return 'setup';
  return kind === 'off' ? 'off' : 'ready';
}

const abilityOfUse: Record<ModelUse, AbilityId | undefined> = {
  work: undefined,
  decision: undefined,
  embeddings: undefined,
  voice: undefined,
  stt: 'hear-speech',
  tts: 'speak',
  speech: 'speak',
  image: 'make-images',
  music: 'make-music',
  sound: 'make-sounds',
  video: 'make-video',
};

/** A use takes its state and its advice from its ability, unless what the person picked is what runs. */
function withAbility(use: ModelUse, stored: string, resolution: Resolution, abilities: Ability[]): Resolution {
  const { kind, gone } = resolution;
  const ability = abilities.find(({ id }) => id === abilityOfUse[use]);
  const stands =
    kind === 'off' || (kind === 'model' && stored !== 'auto' && !gone) || (use === 'stt' && kind === 'plan');
  if (!ability || stands) return resolution;
  const { state, action = resolution.action, note, source } = ability;
  // The ability counts as there, since the first use fetches its model. Until then nothing speaks.
  if (state === 'ready' && action?.kind === 'download-model')
    return { ...resolution, state: 'setup', action, note: resolution.note ?? note ?? source };
  return { ...resolution, state, action, note: resolution.note ?? note };
}

type MakingUse = GenerationKind | 'tts';

function isMakingUse(use: ModelUse): use is MakingUse {
  return use === 'tts' || use in generationKinds;
}

/** What a use that makes media comes down to. */
function resolveMaking(services: Services, use: MakingUse, stored: string, facts: ChoiceFacts): Resolution {
  const kind = use === 'tts' ? 'speech' : use;
  const thisPc = kind === 'speech' ? facts.speaksLocally : undefined;
  return { ...firstWay(services, generationRoutes(services, kind, use), stored), thisPc };
}

function firstWay(services: Services, { first, note }: GenerationRoutes, stored: string): Resolution {
  const goneIf = (isGone: unknown) => (isGone && stored !== 'auto' ? stored : undefined);
  if (!first) return stored === 'off' ? { kind: 'off' } : { kind: 'none', gone: goneIf(stored !== 'local') };
  if (first.via === 'model') {
    const { account, model, modelId } = first.target;
    const gone = goneIf(![modelId, model, `${account.provider}:${model}`].includes(stored));
    return { kind: 'model', accountId: account.id, modelId, name: services.catalog.get(modelId)?.name ?? model, gone };
  }
  const gone = goneIf(note);
  if (first.via === 'plan')
    return { kind: 'plan', accountId: first.account.id, modelId: first.login.value, name: first.login.label, gone };
  const voice = localVoiceOffer(services);
  return { kind: 'this-pc', modelId: voice?.id, name: voice?.label, gone };
}

/** What hears a recording first. */
function resolveStt(services: Services, stored: string, facts: ChoiceFacts): Resolution {
  const thisPc = facts.speaksLocally;
  const plan = sttViaPlan(services.settings.get().routing) && planLoginAccount(services);
  if (plan) return { kind: 'plan', thisPc, accountId: plan.id, modelId: 'codex', name: planName };
  const way = leadingLogin(services, listenerReady(services));
  if (way) return { kind: 'plan', thisPc, accountId: way.account.id, modelId: way.login.value, name: way.login.label };
  const offers = services.accounts.found.lastDetection()?.found ?? [];
  const codexHere = offers.some(
    ({ provider, where, declined }) => provider === 'codex' && where === 'this-pc' && !declined,
  );
  return {
    ...withoutPlan(services, stored, facts),
    thisPc,
    ...(stored === 'auto' && codexHere && { note: codexHereNote }),
    ...(stored === 'codex' && { gone: planName }),
  };
}

function withoutPlan(services: Services, stored: string, { speaksLocally }: ChoiceFacts): Resolution {
  const local = speaksLocally && services.localSpeech.sttModel();
  if (local) return { kind: 'this-pc', modelId: local.id, name: local.label };
  // With this choice no provider is asked.
  if (stored === 'local') return { kind: 'none' };
  const { choice, settingUnavailable } = mediaRoute(services, 'stt');
  const gone = settingUnavailable ? stored : undefined;
  if (choice) {
    const { accountId, modelId, model } = choice;
    return { kind: 'model', accountId, modelId, name: services.catalog.get(modelId)?.name ?? model, gone };
  }
  const listener = firstUsable(services, listenOptions(services).models);
  if (!listener) return { kind: 'none', gone };
  return { kind: 'model', accountId: listener.account.id, modelId: listener.model.id, name: listener.model.name, gone };
}

/** What speaks in the next call: a live voice, or this PC. */
function resolveVoice(services: Services, stored: string, { connectionOf }: ChoiceFacts): Resolution {
  const route = realtimeRoute(services);
  const ids = route ? [route.account.id, route.account.provider].map((owner) => `${owner}:${route.model}`) : [];
  const gone = ['auto', 'local', ...ids].includes(stored) ? undefined : stored;
  const next = voiceCandidates(services, []).find(({ offer }) => offer.available);
  if (!next?.account) return { kind: 'this-pc', thisPc: true, gone };
  const { account, offer } = next;
  const { model } = offer;
  const isPlan = offer.paid === 'plan';
  return {
    kind: isPlan ? 'plan' : 'model',
    thisPc: true,
    accountId: account.id,
    gone,
    modelId: `${connectionOf(account)}:${model}`,
    name: isPlan ? voiceEngineLabels[offer.id] : model,
  };
}

/** A call on this PC is heard and spoken by what serves those two uses, and waits for the step that one of them needs. */
function voiceOfThisPc(entries: ModelUseEntry[]): ModelUseEntry[] {
  const both = entries.filter(({ use, kind }) => (use === 'stt' || use === 'tts') && kind !== 'off');
  const serving = both.filter(({ kind }) => kind !== 'none');
  const name = serving.flatMap((entry) => entry.name ?? []).join(' + ');
  const hearing = serving.find(({ use, kind }) => use === 'stt' && kind !== 'model');
  const waiting = both.find(({ state }) => state === 'setup');
  return entries.map((entry) =>
    entry.use === 'voice' && entry.kind === 'this-pc'
      ? {
          ...entry,
          ...(name && { name }),
          ...(hearing?.modelId && { modelId: hearing.modelId }),
          ...(waiting && { state: 'setup', action: waiting.action, note: waiting.note }),
        }
      : entry,
  );
}

async function resolveWork(services: Services, stored: string): Promise<Resolution> {
  const request = { agent: anyAgent, mode: services.modes.get(generalModeKey), text: '' };
  const { resolution, account } = await routed(services, services.router.pick(request), stored);
  const isPlan = account && billingClass(account) === 'plan' && (stored === 'auto' || stored === account.provider);
  return isPlan ? { ...resolution, kind: 'plan', modelId: account.provider } : resolution;
}

async function resolveDecision(services: Services, stored: string): Promise<Resolution> {
  const api = decisionRoute(services);
  if (api)
    return { kind: 'model', accountId: api.account.id, modelId: `${api.account.id}:${api.model}`, name: api.model };
  // Looking is no helper call, so the router's watch is not told of it.
  const router = { route: (request: RouteRequest) => services.router.pick(request) };
  const { resolution, model } = await routed(services, routeRuntimePrompt({ router }, 'Which model decides'), stored);
  if (!model || isDecisionEntry(model)) return resolution;
  return {
    ...resolution,
    note: `No decision model yet – ${model.name}, a chat model, answers these calls`,
    action: { kind: 'ai', label: 'Set up with AI', target: 'decision' },
  };
}

async function routed(
  services: Services,
  routing: Promise<Route>,
  stored: string,
): Promise<{ resolution: Resolution; account?: Account; model?: CatalogModel }> {
  const { accounts, catalog } = services;
  const gone = stored === 'auto' ? undefined : stored;
  const route = await routing.catch(() => undefined);
  if (!route) return { resolution: { kind: 'none', gone } };

  const { modelId, accountId } = route;
  const [account, model] = [accounts.get(accountId), catalog.get(modelId)];
  const isStored = isCliProvider(stored)
    ? account?.provider === stored
    : modelId.endsWith(`:${stored}`) ||
      modelId === catalog.index().findModel(stored, accountAccess(services).byUsableAccount)?.id;
  const name = model?.name ?? modelId;
  return { resolution: { kind: 'model', accountId, modelId, name, gone: isStored ? undefined : gone }, account, model };
}

/** What the choices of all uses are made from. */
interface ChoiceFacts {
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
function useChoices(use: ModelUse, facts: ChoiceFacts): UseChoice[] {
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
    const model = hasKey(account) ? socketVoiceOf(account.provider)?.model : undefined;
    return model ? [{ value: `${connectionOf(account)}:${model}`, label: model, note: account.label }] : [];
  });
}
