import { attempt } from '../../../../common/attempt.ts';
import type { SecretKind } from '../../../../common/records/secret.ts';
import { nameKey } from '../../../../common/text/name-text.ts';
import type { SecretVault } from '../secret-vault.ts';
import type { LoginPrints } from '../vault/compare-values.ts';
import { readStored } from '../vault/read-stored.ts';
import { prepareValue } from '../vault/secret-values.ts';
import type { LoginItem } from './formats/import-item.ts';
import { loginLabel, siteOf } from './imported-entry.ts';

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
export class StoredValues {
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
      const account = accountKey(siteOf(login.source), login.username, login.label);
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
    return [accountKey(siteOf(url), username && print(username), loginLabel(login)), print(password)];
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

export function storedForm(kind: SecretKind, value: string): string {
  return attempt(() => prepareValue(kind, value).stored) ?? value;
}
