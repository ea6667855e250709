import type { Account } from '../../../../common/records/account.ts';

type Connected = Pick<Account, 'provider' | 'auth' | 'baseUrl' | 'secretId'>;

export function sameConnection(a: Connected, b: Connected): boolean {
  return a.provider === b.provider && a.auth === b.auth && a.baseUrl === b.baseUrl && a.secretId === b.secretId;
}
