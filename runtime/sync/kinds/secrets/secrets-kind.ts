import { canonicalJson } from '../../../../common/canonical-json.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { forgetGrants } from '../../../security/lasting-grants/lasting-grants.ts';
import { ownCredentialIds } from '../../../security/secrets/app-credential-ids.ts';
import { newSecretId } from '../../../security/secrets/vault/new-secret-id.ts';
import type { Services } from '../../../services.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import { ChangeTimes } from '../change-times.ts';
import { addsTo, laterOf } from '../dated-values.ts';
import { keepConnectionsOf } from '../settings/own-connections.ts';
import type { Arrival, OutsideKind, ReportChange, Written } from '../sync-kind.ts';
import { partsOf, printsOf, withoutTwins, withParts } from './entry-parts.ts';
import { type Entry, entryOf, factsOf, readWithValues, withoutValues } from './read-entry.ts';
import { saveEntry } from './save-entry.ts';

type Needs = Pick<Services, 'settings' | 'pcs' | 'secrets' | 'security' | 'kv' | 'numbers' | 'clock' | 'log' | 'sync'>;

/** The vault's entries with their values, which only the sealed links ever carry: each PC encrypts them anew. */
export class SecretsKind implements OutsideKind {
  readonly name = 'secrets';
  readonly isOutside = true;
  readonly #times: ChangeTimes;

  constructor(private readonly services: Needs) {
    this.#times = new ChangeTimes(services, 'sync.secrets-times');
  }

  async keys(): Promise<string[]> {
    const { store } = this.services.secrets;
    const own = ownCredentialIds(this.services);
    const alone = store.oldestFirst().flatMap(({ id, groupId }) => (groupId || own.has(id) ? [] : id));
    return [...store.ids('secret_groups').map(({ id }) => id), ...alone];
  }

  async read(key: string): Promise<JsonObject | undefined> {
    const entry = this.#shared(key);
    const state = entry && (await readWithValues(this.services.secrets, entry));
    if (!state) return undefined;
    const prints = printsOf(entry, state);
    const at = this.#times.of(key, prints);
    this.#times.note(key, prints, at);
    return { ...state, at };
  }

  compared(state: JsonObject): JsonObject {
    return withoutValues(state);
  }

  async has(key: string): Promise<boolean> {
    return entryOf(this.services.secrets, key) !== undefined;
  }

  async write(key: string, state: JsonObject, arrival: Arrival, existed: boolean): Promise<Written> {
    const isEntry =
      typeof state.label === 'string' && typeof state.kind === 'string' && typeof state.group === 'boolean';
    if (!isEntry) throw new Error('not a secret unit');
    if (existed && !this.#shared(key)) return undefined;
    try {
      return await this.#merge(key, state, arrival, existed);
    } catch (error) {
      // The failure's own text may quote the value.
      throw new Error(`secret not stored (${error instanceof OstrelError ? error.code : 'failed'})`);
    }
  }

  async drop(key: string): Promise<void> {
    const { secrets } = this.services;
    const entry = this.#shared(key);
    if (entry?.group) secrets.removeGroup(key);
    else if (entry) secrets.remove(key);
    this.#times.forget(key);
  }

  emit(): void {}

  listen(report: ReportChange): () => void {
    const { secrets } = this.services;
    return secrets.observe((id) => {
      const key = secrets.store.secret(id)?.groupId ?? id;
      report(this.name, key, entryOf(secrets, key) === undefined);
      // A field that is gone no longer says whose it was.
      if (!secrets.store.hasId(id)) void this.refresh(report);
    });
  }

  /** Opens no value. */
  async refresh(report: ReportChange): Promise<void> {
    const { secrets, sync } = this.services;
    for (const key of await this.keys()) {
      const [entry, unit] = [entryOf(secrets, key), sync.records.units.get(this.name, key)];
      if (!entry || !unit) continue;
      const facts = factsOf(entry);
      const at = this.#times.of(key, printsOf(entry, facts));
      if (unit.h !== canonicalHash({ ...facts, at })) report(this.name, key);
    }
  }

  #shared(key: string): Entry | undefined {
    const entry = entryOf(this.services.secrets, key);
    return entry && !ownCredentialIds(this.services).has(key) ? entry : undefined;
  }

  /** Two PCs that changed different fields of one login keep both. */
  async #merge(key: string, state: JsonObject, arrival: Arrival, existed: boolean): Promise<Written> {
    const isFirst = arrival.at === 0 && arrival.local?.at === 0;
    if (existed && isFirst) await this.#keepOwn(key, state);
    const own = existed && !isFirst ? await this.read(key) : undefined;
    const ours = own ? partsOf(own, arrival.at) : {};
    const theirs = partsOf(state, arrival.at);
    if (state.at === undefined) for (const name in ours) theirs[name] ??= { value: null, at: arrival.at };
    const merged = withoutTwins(laterOf(ours, theirs));
    const { staysInPayment } = await saveEntry(this.services, key, withParts(state, merged));
    // As it was here, it is no news to others.
    if (staysInPayment && ours.route) merged.route = ours.route;

    const saved = entryOf(this.services.secrets, key);
    const prints = saved ? printsOf(saved, factsOf(saved)) : {};
    const times = Object.keys({ ...prints, ...merged }).map((name) => [name, merged[name]?.at ?? 0]);
    this.#times.note(key, prints, Object.fromEntries(times));
    return addsTo(merged, theirs) ? 'merged' : undefined;
  }

  /** Both PCs had this id before they knew each other, each for a secret of its own. */
  async #keepOwn(key: string, incoming: JsonObject): Promise<void> {
    const { secrets, log } = this.services;
    const { store } = secrets;
    const own = await this.read(key);
    if (!own || valuesIn(own) === valuesIn(incoming)) return;
    const copy = newSecretId(store, store.ids('secrets'), store.ids('secret_groups'), asText(own.label));
    await saveEntry(this.services, copy, { ...own, fields: asObjects(own.fields).map(({ id: _, ...field }) => field) });
    forgetGrants(this.services, 'login', key);
    keepConnectionsOf(this.services, key, copy);
    log.info("own secret kept beside the linked device's", { id: key, copy });
  }
}

function valuesIn({ group, kind, value, fields }: JsonObject): string {
  const values = group
    ? asObjects(fields).map((field) => canonicalJson([field.field, field.kind, field.value]))
    : [canonicalJson([kind, value])];
  return values.sort().join('\n');
}
