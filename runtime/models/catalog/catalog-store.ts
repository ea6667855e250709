import type { Row } from '../../../common/columns.ts';
import { boolToInt, type EachField, intToBool, jsonList, jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { normalizeEffort, normalizeEfforts } from '../../../common/models/effort-levels.ts';
import { isModelTier } from '../../../common/models/model-tiers.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { Services } from '../../services.ts';
import type { SqlValue } from '../../storage/database.ts';
import type { StoredModel } from './entries/catalog-entry.ts';
import type { OfferedModel } from './entries/listing.ts';
import { cleanListing } from './entries/listing.ts';

const namespace = 'catalog';
const listingPrefix = 'listing:';
const columns =
  'id, provider, model, name, engine, efforts, default_effort, caps, scores, tier, strengths, accounts, available, updated_at';

/** The table `models`, and the last listing of each account. */
export class CatalogStore {
  constructor(private readonly services: Pick<Services, 'db' | 'kv' | 'clock'>) {}

  models(): StoredModel[] {
    return this.services.db.all('SELECT * FROM models').map(storedModelFromRow);
  }

  replaceModels(models: readonly StoredModel[]): void {
    const { db, clock } = this.services;
    const insert = `INSERT INTO models (${columns}) VALUES (${columns.replace(/\w+/g, '?')})`;
    db.tx(() => {
      db.run('DELETE FROM models');
      for (const model of models) db.run(insert, entryRowValues(model, clock.now()));
    });
  }

  /** By account. One without a stored listing gets what the table says of it. */
  listings(models: readonly StoredModel[]): Map<string, OfferedModel[]> {
    const listings = listingsFromEntries(models);
    for (const { key, value } of this.services.kv.list<{ models?: unknown }>(namespace, listingPrefix)) {
      if (Array.isArray(value?.models)) listings.set(key.slice(listingPrefix.length), cleanListing(value.models));
    }
    return listings;
  }

  hasListing(accountId: string): boolean {
    return this.services.kv.has(namespace, listingPrefix + accountId);
  }

  saveListing(accountId: string, models: OfferedModel[]): void {
    const at = this.services.clock.now();
    this.services.kv.set(namespace, listingPrefix + accountId, { models, at }, at);
  }

  removeListing(accountId: string): void {
    this.services.kv.delete(namespace, listingPrefix + accountId);
  }

  refreshedAt(): number | undefined {
    return this.services.kv.get<number>(namespace, 'refreshed_at');
  }

  markRefreshed(): void {
    const at = this.services.clock.now();
    this.services.kv.set(namespace, 'refreshed_at', at, at);
  }
}

function storedModelFromRow(row: Row): StoredModel {
  return {
    id: String(row.id),
    provider: String(row.provider),
    model: String(row.model),
    name: String(row.name),
    engine: row.engine as StoredModel['engine'],
    efforts: normalizeEfforts(jsonList(row.efforts)),
    defaultEffort: normalizeEffort(row.default_effort),
    caps: jsonObject(row.caps) ?? {},
    tier: isModelTier(row.tier) ? row.tier : 'strong',
    strengths: jsonObject(row.strengths) ?? {},
    available: intToBool(row.available),
    accounts: jsonList(row.accounts),
  } satisfies EachField<StoredModel>;
}

function entryRowValues(entry: StoredModel, at: number): SqlValue[] {
  const { id, provider, model, name, engine, efforts, defaultEffort, caps, tier, strengths, ...rest } = entry;
  const { accounts, available, ...others } = rest;
  others satisfies NothingElse;
  const what = [id, provider, model, name, engine, toJson(efforts), orNull(defaultEffort), toJson(caps)];
  return [...what, null, tier, toJson(strengths), toJson(accounts), boolToInt(available), at];
}

function listingsFromEntries(entries: readonly StoredModel[]): Map<string, OfferedModel[]> {
  const listings = new Map<string, OfferedModel[]>();
  // A model with declared uses may never have been listed: the settings name it, and bring it back while they do.
  for (const { model, name, efforts, defaultEffort, caps, accounts } of entries.filter(({ caps }) => !caps.uses)) {
    const { vision, audioIn, contextTokens, passedOn } = caps;
    for (const accountId of accounts) {
      const listing = listings.get(accountId) ?? [];
      listing.push({ model, name, efforts, defaultEffort, vision, audioIn, contextTokens, passedOn });
      listings.set(accountId, listing);
    }
  }
  return listings;
}
