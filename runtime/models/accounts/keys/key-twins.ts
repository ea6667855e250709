import type { Account } from '../../../../common/records/account.ts';
import type { Services } from '../../../services.ts';

/** The other accounts that use the same key at the same server: what befalls one befalls them all. */
export function keyTwins({ accounts }: Pick<Services, 'accounts'>, account: Account): Account[] {
  const { id, secretId, baseUrl, provider } = account;
  if (!secretId) return [];
  return accounts
    .list()
    .filter((other) => other.id !== id && other.secretId === secretId && other.baseUrl === baseUrl)
    .filter((other) => baseUrl || other.provider === provider);
}
