import { createHmac } from 'node:crypto';
import { dropUndefined } from '../../../../common/columns.ts';
import type { SecretVault } from '../secret-vault.ts';
import { readStored } from './read-stored.ts';
import type { SecretRow } from './secret-store.ts';

interface LoginPrint {
  id: string;
  label: string;
  source?: string;
  username?: string;
  password?: string;
}

/** Lets an import find what is stored already without holding the stored values. Good for this run only. */
export interface LoginPrints {
  print(text: string): string;
  logins: LoginPrint[];
  values: Set<string>;
}

export async function holding(vault: SecretVault, value: string): Promise<string[]> {
  const ids: string[] = [];
  for await (const [row, plain] of plainValues(vault)) if (plain === value) ids.push(row.id);
  return ids;
}

export async function loginPrints(vault: SecretVault, printKey: Uint8Array): Promise<LoginPrints> {
  const print = (text: string) => createHmac('sha256', printKey).update(text).digest('base64url');
  const logins = new Map<string, LoginPrint>();
  for (const { id, kind, label, source } of vault.groups())
    if (kind === 'login') logins.set(id, dropUndefined({ id, label, source }));
  const values = new Set<string>();
  for await (const [{ groupId, field, label }, plain] of plainValues(vault)) {
    const printed = print(plain);
    values.add(printed).add(print(`${label}\n${plain}`));
    const login = logins.get(groupId ?? '');
    if (login && (field === 'username' || field === 'password')) login[field] = printed;
  }
  return { print, logins: [...logins.values()], values };
}

/** Every value that this PC can read, but the setup keys. */
async function* plainValues(vault: SecretVault): AsyncGenerator<[SecretRow, string]> {
  for (const row of vault.store.oldestFirst()) {
    const plain = row.kind === 'totp' ? undefined : await readStored(vault, row);
    if (plain !== undefined) yield [row, plain];
  }
}
