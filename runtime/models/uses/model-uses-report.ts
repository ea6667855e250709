import { dropUndefined } from '../../../common/columns.ts';
import { type ModelUse, modelUses } from '../../../common/models/model-uses.ts';
import { routingOf } from '../../../common/models/routing-choice.ts';
import type { Ability, AbilityId } from '../../../common/records/ability.ts';
import type { ModelUseEntry } from '../../../common/records/model-use-entry.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Services } from '../../services.ts';
import { abilitiesReport } from '../abilities/abilities-report.ts';
import { embeddingPaidNote, embeddingRoute } from './embedding-route.ts';
import { hardwareFacts } from './local-speech-offers.ts';
import { isMakingUse, resolveMaking } from './making-uses.ts';
import { resolveStt } from './resolve-stt.ts';
import { resolveVoice, voiceOfThisPc } from './resolve-voice.ts';
import { resolveDecision, resolveWork } from './routed-uses.ts';
import { type ChoiceFacts, localEmbeddingName, useChoices } from './use-choices.ts';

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
  if (use === 'work') return resolveWork(services, stored);
  if (use === 'decision') return resolveDecision(services, stored);
  if (isMakingUse(use)) return resolveMaking(services, use, stored, facts);
  if (stored === 'off') return { kind: 'off' };
  if (use === 'stt') return resolveStt(services, stored, facts);
  if (use === 'embeddings') return resolveEmbeddings(services, stored, facts);
  return resolveVoice(services, stored, facts);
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

const abilityOfUse: Partial<Record<ModelUse, AbilityId>> = {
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
