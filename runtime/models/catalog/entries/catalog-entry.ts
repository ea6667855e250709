import { dropUndefined, type EachField } from '../../../../common/columns.ts';
import { closestEffort } from '../../../../common/models/effort-levels.ts';
import { modelKey } from '../../../../common/models/model-family.ts';
import { tierCosts } from '../../../../common/models/model-tiers.ts';
import { isMediaFunction, mediaFunctions } from '../../../../common/models/model-uses.ts';
import { isRealtimeModel } from '../../../../common/models/models-for-use.ts';
import { entryForConnectionId } from '../../../../common/models/provider-catalog.ts';
import { isLocalProvider, providerName } from '../../../../common/models/providers.ts';
import type { CatalogModel } from '../../../../common/records/catalog-model.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { ListPrices } from '../prices.ts';
import { modelSlug, priceRelCost } from '../prices.ts';
import type { ModelPriors } from '../priors/model-priors.ts';
import type { ModelPrior } from '../priors/read-priors.ts';
import type { OfferedModel } from './listing.ts';
import { maxModelNameLength } from './listing.ts';
import { mediaModel } from './media-models.ts';
import { functionStrengths, modelFunctions } from './model-functions.ts';

/** What the catalog knows of models beyond their listings. */
export interface ModelKnowledge {
  priors: ModelPriors;
  prices: ListPrices;
}

/** The part of a model that is stored. The rest is derived anew, from the priors and prices of the day. */
export type StoredModel = Omit<
  CatalogModel,
  'relCost' | 'smarts' | 'aaIndex' | 'note' | 'price' | 'functions' | 'source' | 'refused' | 'newer'
>;

/** The "mini" in "gemini" and "minimax" says nothing about size. */
const smallName = /(?<!ge)mini(?!max)|nano|flash-lite|lite$|haiku|raze|small|tiny/;

/** Without accounts yet, and so not available. */
export function entryFromListing(
  connection: { id: string; provider: string; engine: CatalogModel['engine'] },
  listed: OfferedModel,
  knowledge: ModelKnowledge,
): CatalogModel {
  const { provider, engine } = connection;
  const { model, vision, audioIn, contextTokens = 0, passedOn, uses } = listed;
  const prior = knowledge.priors.priorFor(provider, model);
  const efforts = listed.efforts.length > 0 ? listed.efforts : (prior?.efforts ?? []);
  const defaultEffort = prior?.defaultEffort ?? listed.defaultEffort;
  const reported = dropUndefined({
    vision,
    audioIn,
    passedOn,
    contextTokens: contextTokens > 0 ? contextTokens : undefined,
    uses: uses?.length ? uses : undefined,
  });
  const stored: StoredModel = {
    id: `${connection.id}:${model}`,
    provider,
    model,
    name: firstChars(
      listed.name === model ? (priorName(provider, listed, prior) ?? model) : listed.name,
      maxModelNameLength,
    ),
    engine,
    efforts,
    defaultEffort: defaultEffort && closestEffort(defaultEffort, efforts),
    caps: { ...prior?.caps, ...reported },
    tier: prior?.tier ?? (isLocalProvider(provider) ? 'local' : smallName.test(modelKey(model)) ? 'small' : 'strong'),
    // A realtime model speaks another protocol: it can run no turn, whatever its family is good at.
    strengths: isRealtimeModel(model) && !uses?.includes('work') ? { chat: -1 } : (prior?.strengths ?? {}),
    available: false,
    accounts: [],
  } satisfies EachField<StoredModel>;
  return describeModel(stored, knowledge, prior);
}

export function describeModel(
  stored: StoredModel,
  knowledge: ModelKnowledge,
  prior = knowledge.priors.priorFor(stored.provider, stored.model),
): CatalogModel {
  const { id, provider, model } = stored;
  const functions = modelFunctions(provider, model, prior?.strengths ?? {}, stored.caps.uses);
  const media = mediaFunctions.filter((name) => functions.includes(name));
  const connectionId = id.slice(0, id.indexOf(':'));
  return dropUndefined<CatalogModel>({
    ...stored,
    strengths: functionStrengths(stored.strengths, functions),
    ...costAndPrice(stored, prior, knowledge.prices),
    smarts: prior?.smarts,
    aaIndex: knowledge.priors.aaIndexOf(model),
    note: prior?.note,
    functions: media.length > 0 ? media : undefined,
    source:
      connectionId === provider ? providerName(provider) : (entryForConnectionId(connectionId)?.name ?? connectionId),
  });
}

function costAndPrice(
  { provider, model, tier }: StoredModel,
  prior: ModelPrior | undefined,
  prices: ListPrices,
): Pick<CatalogModel, 'relCost' | 'price'> {
  const media = mediaModel(provider, model);
  if (media) return { relCost: media.relCost };
  if (isLocalProvider(provider)) return { relCost: 0 };
  const { priceInputPerM: inputPerM, priceOutputPerM: outputPerM, relCost } = prior ?? {};
  const listed = prices.get(modelSlug(model));
  const price: CatalogModel['price'] =
    inputPerM !== undefined && outputPerM !== undefined
      ? { inputPerM, outputPerM, source: 'priors' }
      : listed && { ...listed, source: 'feed' };
  return { relCost: relCost ?? (price ? priceRelCost(price.inputPerM, price.outputPerM) : tierCosts[tier]), price };
}

/** A media model that only fits the pattern of a chat model must not take that model's name. */
function priorName(provider: string, { model, uses }: OfferedModel, prior: ModelPrior | undefined): string | undefined {
  const strengths = prior?.strengths ?? {};
  const isMedia = modelFunctions(provider, model, strengths, uses).some(isMediaFunction);
  return isMedia && !Object.keys(strengths).some(isMediaFunction) ? undefined : prior?.name;
}
