import { attempt } from '../../../../common/attempt.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import type { ImportSummary, NotImported, SecretInfo, SecretKind } from '../../../../common/records/secret.ts';
import { maskSecretPatterns } from '../../../../common/redaction/mask-secret-patterns.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import { nameKey } from '../../../../common/text/name-text.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import type { SecretVault } from '../secret-vault.ts';
import { parseTotpKey } from '../totp/totp-key.ts';
import type { LoginPrints } from '../vault/compare-values.ts';
import { freeSecretId } from '../vault/new-secret-id.ts';
import { readStored } from '../vault/read-stored.ts';
import { prepareValue } from '../vault/secret-values.ts';
import { hideValue, withoutValues } from '../vault/without-values.ts';
import type { ImportItem, LoginItem, ValueItem } from './formats/import-item.ts';
import { readImportFile } from './formats/read-import-file.ts';
import {
  comparedSite,
  type ImportedGroup,
  type ImportOrigin,
  importedCard,
  importedLogin,
  importedValue,
  loginLabel,
  losesWords,
  ownDescription,
} from './imported-entry.ts';

interface ImportOptions {
  fileName?: string;
  now: number;
  createdBy?: string;
}

const maxListed = 50;
const notStored = 'the vault could not store it';

/** Stores what the vault lacks of a file. No single entry stops it; the summary tells of each that is not whole. */
export async function importSecrets(vault: SecretVault, text: string, options: ImportOptions): Promise<ImportSummary> {
  const { format, items, skipped } = readImportFile(text, options.fileName);
  const date = new Date(options.now).toISOString().slice(0, 10);
  const origin = { format, fileName: options.fileName, date, tag: `imported from ${format} ${date}` };
  return vault.captures.run(async () => {
    const run = new ImportRun(vault, await StoredValues.of(vault), origin, options.createdBy);
    const failures: NotImported[] = [];
    for (const item of items) {
      // Saving never waits for real, so a long file would hold up every other call.
      await nextRound();
      const reason = await run.store(item);
      if (reason && failures.length < maxListed) failures.push({ name: nameOf(item), reason, outcome: 'failed' });
    }
    const mask = (words: string) => maskSecretPatterns(vault.redact(words));
    const notImported = [...skipped.map((entry) => ({ ...entry, outcome: 'skipped' as const })), ...failures]
      .slice(0, maxListed)
      .map(({ name, reason, outcome }) => ({ name: firstChars(mask(name), 80), reason: mask(reason), outcome }));
    const { described, shortened, ...counts } = run.counts;
    return dropUndefined({
      format,
      ...counts,
      skipped: skipped.length,
      tag: origin.tag,
      described: described || undefined,
      shortened: shortened || undefined,
      notImported: notImported.length > 0 ? notImported : undefined,
    });
  });
}

/** Its values are taken out here, since the vault may never have learnt them. */
function nameOf(item: ImportItem): string {
  const value = item.type === 'login' ? item.password : item.type === 'card' ? item.number : item.value;
  return oneLine(hideValue(item.name ?? item.url ?? `a ${item.type}`, value));
}

class ImportRun {
  readonly #lost?: LostValues;
  readonly counts = { added: 0, cards: 0, keys: 0, unchanged: 0, differing: 0, failed: 0, described: 0, shortened: 0 };

  constructor(
    private readonly vault: SecretVault,
    private readonly stored: StoredValues,
    private readonly origin: ImportOrigin,
    private readonly createdBy?: string,
  ) {
    // No agent gives a secret of the person's another value.
    if (!createdBy) this.#lost = new LostValues(vault);
  }

  /** Gives the reason when the vault does not hold all of the item afterwards. */
  async store(item: ImportItem): Promise<string | undefined> {
    const leftOut = item.leftOut?.length ? `stored without ${item.leftOut.join(', ')}` : undefined;
    const problem = await this.#storeByType(item).catch(() => notStored);
    const reason = problem === notStored ? problem : [problem, leftOut].filter(Boolean).join('; ');
    if (reason) this.counts.failed++;
    else if (losesWords(item)) this.counts.shortened++;
    return reason || undefined;
  }

  async #storeByType(item: ImportItem): Promise<string | undefined> {
    if (item.type === 'login') return this.#storeLogin(item);
    if (item.type === 'value') await this.#storeValue(item);
    else {
      await this.#saveGroup(importedCard(item, this.origin));
      this.#countNew('cards', item);
    }
    return undefined;
  }

  async #storeValue(item: ValueItem): Promise<void> {
    const request = importedValue(item, this.origin);
    if (this.stored.holdsValue(request)) {
      this.counts.unchanged++;
      return;
    }
    const id = this.#lost?.take(request) ?? this.#newId(request.label, [request]);
    await this.vault.save({ ...request, id, createdBy: this.createdBy });
    this.stored.add(request.kind, request.value, request.label);
    this.#countNew('keys', item);
  }

  async #storeLogin(login: LoginItem): Promise<string | undefined> {
    const { same, differsFrom } = this.stored.match(login);
    if (same) return this.#passOver(login, same === 'repeated');
    const isKeyUnread = login.totp !== undefined && !attempt(() => parseTotpKey(login.totp));
    await this.#saveGroup(importedLogin(isKeyUnread ? { ...login, totp: undefined } : login, this.origin, differsFrom));
    this.stored.addLogin(login);
    this.#countNew('added', login);
    if (differsFrom) this.counts.differing++;
    return isKeyUnread ? 'stored without its 2FA key – the vault could not read it' : undefined;
  }

  /** The same password does not make the same entry: this one may bring the only copy of a 2FA key. */
  #passOver({ url, totp, notes }: LoginItem, isRepeated: boolean): string | undefined {
    this.counts.unchanged++;
    if (totp && !this.stored.holds('totp', totp)) return 'stored already, but without this 2FA key';
    if (notes && !this.stored.holds('note', notes)) return 'stored already, but without these notes';
    // Without an address, only its name said what this password opens.
    if (isRepeated && !url) this.counts.shortened++;
    return undefined;
  }

  async #saveGroup(group: ImportedGroup): Promise<void> {
    const id = this.#lost?.take(group) ?? this.#newId(group.label, group.fields);
    await this.vault.saveGroup({ ...group, id }, { createdBy: this.createdBy });
    for (const { kind, value } of group.fields) if (kind === 'totp' || kind === 'note') this.stored.add(kind, value);
  }

  #newId(label: string, values: readonly { kind: SecretKind; value: string }[]): string {
    const withoutNew = withoutValues(
      values.map(({ kind, value }) => ({ id: 'new', kind, stored: storedForm(kind, value) })),
    );
    return freeSecretId(this.vault.store, (id) => this.vault.store.hasId(id), this.vault.redact(withoutNew(label)));
  }

  #countNew(what: 'added' | 'cards' | 'keys', item: ImportItem): void {
    this.counts[what]++;
    if (ownDescription(item)) this.counts.described++;
  }
}

/**
 * A vault from another PC names entries that it cannot open here. A file that brings their values back fills these: agents
 * and notes know them by their ids.
 */
class LostValues {
  readonly #ids = new Map<string, string>();

  constructor(vault: SecretVault) {
    const secrets = vault.list();
    const groups = new Map<string, SecretInfo[]>();
    for (const secret of secrets) {
      const { group, unreadable, id, label, kind } = secret;
      if (group) groups.set(group.id, [...(groups.get(group.id) ?? []), secret]);
      else if (unreadable) this.#ids.set(keyOf(label, kind), id);
    }
    for (const [id, fields] of groups) {
      const [group] = fields.map((field) => field.group);
      if (group && fields.every(({ unreadable }) => unreadable))
        this.#ids.set(keyOf(group.label, group.kind, fields), id);
    }
  }

  /** Each only once: a second entry of that name is another one. */
  take(entry: ReturnType<typeof importedValue> | ImportedGroup): string | undefined {
    const key = keyOf(entry.label, entry.kind ?? '', 'fields' in entry ? entry.fields : []);
    const id = this.#ids.get(key);
    this.#ids.delete(key);
    return id;
  }
}

function keyOf(label: string, kind: string, fields: readonly Pick<SecretInfo, 'field' | 'kind'>[] = []): string {
  return JSON.stringify([label, kind, fields.map((each) => `${each.field} ${each.kind}`).sort()]);
}

interface NamedValue {
  kind: SecretKind;
  label: string;
  value: string;
}

interface LoginMatch {
  /** "repeated": in this file. */
  same?: 'stored' | 'repeated';
  differsFrom?: string;
}

/** What the vault holds, as prints; it grows with what the import stores. */
class StoredValues {
  readonly #prints: LoginPrints;
  readonly #byAccount = new Map<string, LoginPrints['logins']>();
  readonly #imported = new Set<string>();

  static async of(vault: SecretVault): Promise<StoredValues> {
    const prints = await vault.loginPrints();
    for (const row of vault.store.oldestFirst()) {
      const key = row.kind === 'totp' && (await readStored(vault, row));
      if (key) prints.values.add(prints.print(key));
    }
    return new StoredValues(prints);
  }

  private constructor(prints: LoginPrints) {
    this.#prints = prints;
    for (const login of prints.logins) {
      const account = accountKey(comparedSite(login.source), login.username, login.label);
      this.#byAccount.set(account, [...(this.#byAccount.get(account) ?? []), login]);
    }
  }

  holds(kind: SecretKind, value: string): boolean {
    return this.#prints.values.has(this.#print(kind, value));
  }

  /** Of two things that have one password, the name alone says which it opens. */
  holdsValue({ kind, label, value }: NamedValue): boolean {
    return kind === 'password'
      ? this.#prints.values.has(this.#prints.print(`${label}\n${value}`))
      : this.holds(kind, value);
  }

  add(kind: SecretKind, value: string, label = ''): void {
    this.#prints.values.add(this.#print(kind, value)).add(this.#prints.print(`${label}\n${value}`));
  }

  match(login: LoginItem): LoginMatch {
    const [account, password] = this.#loginKey(login);
    if (this.#imported.has(account + password)) return { same: 'repeated' };
    const stored = this.#byAccount.get(account) ?? [];
    if (stored.some((other) => other.password === password)) return { same: 'stored' };
    // Without a site, one user name says nothing about two logins being one account.
    return { differsFrom: login.url && stored[0]?.id };
  }

  addLogin(login: LoginItem): void {
    this.#imported.add(this.#loginKey(login).join(''));
  }

  #loginKey(login: LoginItem): [account: string, password: string] {
    const { print } = this.#prints;
    const { url, username, password } = login;
    return [accountKey(comparedSite(url), username && print(username), loginLabel(login)), print(password)];
  }

  /** A setup key has many spellings and one stored form. */
  #print(kind: SecretKind, value: string): string {
    return this.#prints.print(storedForm(kind, value));
  }
}

/** Without a site, the name says whose account it is. */
function accountKey(site: string | undefined, username: string | undefined, name: string): string {
  return JSON.stringify([site, username, site === undefined ? nameKey(name) : undefined]);
}

function storedForm(kind: SecretKind, value: string): string {
  return attempt(() => prepareValue(kind, value).stored) ?? value;
}
