import { attempt } from '../../../../common/attempt.ts';
import type { SecretKind } from '../../../../common/records/secret.ts';
import type { SecretVault } from '../secret-vault.ts';
import type { LoginPrints } from '../vault/compare-values.ts';
import { readStored } from '../vault/read-stored.ts';
import { prepareValue } from '../vault/secret-values.ts';
import type { LoginItem } from './formats/import-item.ts';
import { siteOf } from './imported-entry.ts';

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
      const account = JSON.stringify([siteOf(login.source), login.username]);
      this.#byAccount.set(account, [...(this.#byAccount.get(account) ?? []), login]);
    }
  }

  holds(kind: SecretKind, value: string): boolean {
    return this.#prints.values.has(this.#print(kind, value));
  }

  add(kind: SecretKind, value: string): void {
    this.#prints.values.add(this.#print(kind, value));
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

  #loginKey({ url, username, password }: LoginItem): [account: string, password: string] {
    const { print } = this.#prints;
    return [JSON.stringify([siteOf(url), username && print(username)]), print(password)];
  }

  /** A setup key has many spellings and one stored form. */
  #print(kind: SecretKind, value: string): string {
    return this.#prints.print(storedForm(kind, value));
  }
}

export function storedForm(kind: SecretKind, value: string): string {
  return attempt(() => prepareValue(kind, value).stored) ?? value;
}
