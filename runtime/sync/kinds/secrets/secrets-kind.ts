import { canonicalJson } from '../../../../common/canonical-json.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import type { SecretKind } from '../../../../common/records/secret.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { forgetGrants } from '../../../security/lasting-grants/lasting-grants.ts';
import { guardsPayment, isPaymentSecret } from '../../../security/secrets/secret-refusal.ts';
import type { SecretVault } from '../../../security/secrets/secret-vault.ts';
import { otpauthUrl, readTotpStored } from '../../../security/secrets/totp/totp-key.ts';
import { ownCredentialIds } from '../../../security/secrets/uses-of-secrets.ts';
import { maxLabelChars } from '../../../security/secrets/vault/filing.ts';
import { newSecretId } from '../../../security/secrets/vault/new-secret-id.ts';
import type { GroupRow, SecretRow } from '../../../security/secrets/vault/secret-store.ts';
import type { Services } from '../../../services.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import {
  addsTo,
  ChangeTimes,
  type Dated,
  type DatedValues,
  isLater,
  isUnset,
  laterOf,
  type Prints,
} from '../dated-values.ts';
import { openSealed } from '../open-sealed.ts';
import { keepConnectionsOf } from '../settings/own-connections.ts';
import type { Arrival, HowWritten, OutsideKind, ReportChange } from '../sync-kind.ts';

/** What of an entry each PC notes for itself. */
type NotedHere = 'createdAt' | 'createdBy' | 'conversationId' | 'lastUsedAt' | 'uses';
/** What travels with its values, or is made of them. */
type WithValues = 'id' | 'kind' | 'groupId' | 'field' | 'cipher' | 'hint';
/** What the owner's other PCs get besides. */
type Fact = Exclude<keyof GroupRow | keyof SecretRow, NotedHere | WithValues>;
const facts = Object.keys({
  label: 0,
  description: 0,
  tags: 0,
  source: 0,
  route: 0,
} satisfies Record<Fact, 0>);
const fieldMark = 'field ';

type Needs = Pick<Services, 'settings' | 'pcs' | 'secrets' | 'security' | 'kv' | 'numbers' | 'clock' | 'log' | 'sync'>;

/** The vault's entries with their values, which only the sealed links ever carry: each PC encrypts them for itself. */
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

  async write(key: string, state: JsonObject, arrival: Arrival, existed: boolean): Promise<HowWritten> {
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
  async #merge(key: string, state: JsonObject, arrival: Arrival, existed: boolean): Promise<HowWritten> {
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
    const { secrets, log, pcs } = this.services;
    const { store } = secrets;
    const own = await this.read(key);
    if (!own || valuesIn(own) === valuesIn(incoming)) return;
    const copy = newSecretId(store, store.ids('secrets'), store.ids('secret_groups'), asText(own.label));
    // Both mostly have one name and one account, and were saved on this PC today.
    const mark = ` (${pcs.nameOf()})`;
    const label = firstChars(asText(own.label), maxLabelChars - mark.length) + mark;
    const fields = asObjects(own.fields).map(({ id: _, ...field }) => field);
    await saveEntry(this.services, copy, { ...own, label, fields });
    forgetGrants(this.services, 'login', key);
    keepConnectionsOf(this.services, key, copy);
    log.info("own secret kept beside the linked device's", { id: key, copy });
  }
}

/** A group of fields, or a secret that stands alone. */
interface Entry {
  group?: GroupRow;
  rows: SecretRow[];
}

function entryOf({ store }: Pick<SecretVault, 'store'>, key: string): Entry | undefined {
  const group = store.group(key);
  if (group) return { group, rows: store.fieldsOf(key) };
  const row = store.secret(key);
  return row && !row.groupId ? { rows: [row] } : undefined;
}

/** All but the values. `sealed` changes with them, and tells nothing of them. */
function factsOf({ group, rows }: Entry): JsonObject {
  const [row] = rows;
  const { label, kind, description, tags, source, route } = (group ?? row) as GroupRow | SecretRow;
  const told: Record<Fact, unknown> = {
    label,
    description: description ?? '',
    tags,
    source: source || undefined,
    route: route || undefined,
  };
  return dropUndefined({
    group: group !== undefined,
    kind,
    ...told,
    fields: group ? rows.map(({ id, field, kind: of }) => ({ id, field: field ?? '', kind: of })) : [],
    sealed: canonicalHash(rows.map(({ id, cipher }) => [id, cipher ? Buffer.from(cipher).toString('base64') : ''])),
  });
}

/** Nothing for an entry that this PC cannot open. Fails while the keyring opens nothing at all. */
async function readWithValues({ options }: SecretVault, entry: Entry): Promise<JsonObject | undefined> {
  const values: (string | undefined)[] = [];
  for (const { cipher, kind } of entry.rows) {
    const text = cipher ? await openSealed(options.host, cipher) : undefined;
    if (cipher && text === undefined) return undefined;
    values.push(text !== undefined && kind === 'totp' ? otpauthUrl(readTotpStored(text)) : text);
  }
  const { fields, ...facts } = factsOf(entry);
  if (!entry.group) return dropUndefined({ ...facts, value: values[0] });
  return {
    ...facts,
    fields: (fields as JsonObject[]).map((field, at) => dropUndefined({ ...field, value: values[at] })),
  };
}

function withoutValues(state: JsonObject): JsonObject {
  const { value: _, fields, ...facts } = state;
  const given = Array.isArray(fields) ? (fields as JsonObject[]) : [];
  return { ...facts, fields: given.map(({ value: __, ...field }) => field) };
}

/** What of an entry changes by itself: each fact, each field of a group, and the value of a secret that stands alone. */
function partsOf(state: JsonObject, changedAt: number): DatedValues {
  const { at, group, kind, value } = state;
  const times = at === undefined ? undefined : asObject(at);
  const named: [string, unknown][] = [
    ...facts.map((name): [string, unknown] => [name, state[name]]),
    ...(group
      ? asObjects(state.fields).map((field): [string, unknown] => [fieldMark + asText(field.id), field])
      : [['value', { kind, value }] as [string, unknown]]),
  ];
  const values = Object.fromEntries(named);
  const names = new Set([...Object.keys(values), ...Object.keys(times ?? {})]);
  return Object.fromEntries(
    [...names].flatMap((name): [string, Dated][] => {
      const time = times ? Number(times[name]) : changedAt;
      return Number.isSafeInteger(time) ? [[name, { value: values[name] ?? null, at: time }]] : [];
    }),
  );
}

/** Of two fields that got one name on two PCs, the later counts. */
function withoutTwins(parts: DatedValues): DatedValues {
  const kept = { ...parts };
  const fields = Object.entries(parts).filter(([name, { value }]) => name.startsWith(fieldMark) && value !== null);
  for (const [name, dated] of fields) {
    const isTwin = ([other, { value }]: [string, Dated]) =>
      other !== name && asObject(value).field === asObject(dated.value).field;
    const later = fields.find((field) => isTwin(field) && isLater(field[1], dated))?.[1];
    if (later) kept[name] = { value: null, at: Math.max(later.at, dated.at + 1) };
  }
  return kept;
}

/** `state` with these parts in it. */
function withParts({ group, kind }: JsonObject, parts: DatedValues): JsonObject {
  const given = Object.entries(parts).filter(([, { value }]) => value !== null);
  const fields = given.flatMap(([name, { value }]) => (name.startsWith(fieldMark) ? asObject(value) : []));
  const told = given.filter(([name]) => facts.includes(name)).map(([name, { value }]) => [name, value]);
  return { group, kind, ...Object.fromEntries(told), ...(group ? { fields } : asObject(parts.value?.value)) };
}

/** Values are told apart by what seals them. */
function printsOf({ group, rows }: Entry, state: JsonObject): Prints {
  const told = facts.map((name) => [name, isUnset(state[name]) ? '' : JSON.stringify(state[name])]);
  const sealed = rows.map(({ id, field, kind, cipher }) => [
    group ? fieldMark + id : 'value',
    `${field ?? ''} ${kind} ${cipher ? Buffer.from(cipher).toString('base64') : ''}`,
  ]);
  return dropUndefined(Object.fromEntries([...told, ...sealed]));
}

/** Stores the entry as it came. */
async function saveEntry(
  { secrets, security }: Pick<Services, 'secrets' | 'security'>,
  key: string,
  state: JsonObject,
): Promise<{ staysInPayment: boolean }> {
  const stored = entryOf(secrets, key);
  const staysInPayment = guardsPayment(security.current()) && stored !== undefined && leavesPayment(stored, state);
  const filed = {
    id: key,
    label: asText(state.label),
    description: asText(state.description),
    tags: Array.isArray(state.tags) ? state.tags.map(String) : [],
    // Empty, for one that is left out would stay.
    source: asText(state.source),
    route: staysInPayment ? 'payment' : asText(state.route) || undefined,
  } satisfies Record<Fact | 'id', unknown>;
  if (!state.group) {
    await secrets.save({ ...filed, kind: asText(state.kind), value: asText(state.value) || undefined });
    return { staysInPayment };
  }
  const had = stored?.rows.map(({ id }) => id) ?? [];
  const fields = asObjects(state.fields)
    .filter(({ id, value }) => asText(value) || had.includes(asText(id)))
    .map(({ id, field, kind, value }) => ({
      id: asText(id) || undefined,
      field: asText(field),
      kind: asText(kind),
      value: asText(value) || undefined,
    }));
  const remove = had.filter((id) => !fields.some((field) => field.id === id));
  await secrets.saveGroup({ ...filed, kind: stored ? undefined : asText(state.kind), fields, remove });
  return { staysInPayment };
}

/** An agent of a milder PC may have taken payment data out of Payment. */
function leavesPayment({ group, rows: [row] }: Entry, state: JsonObject): boolean {
  if (!row) return false;
  // The fields of a group keep their kinds.
  const [before, after] = group ? (['text', 'text'] as const) : [row.kind, asText(state.kind) as SecretKind];
  const pays = (kind: SecretKind, route: string | null) => isPaymentSecret({ kind, groupKind: group?.kind, route });
  return pays(before, (group ?? row).route) && !pays(after, asText(state.route));
}

function valuesIn({ group, kind, value, fields }: JsonObject): string {
  const values = group
    ? asObjects(fields).map((field) => canonicalJson([field.field, field.kind, field.value]))
    : [canonicalJson([kind, value])];
  return values.sort().join('\n');
}
