import { staysNearby } from '../../../../common/models/providers.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Services } from '../../../services.ts';
import type { KvStore } from '../../../storage/kv-store.ts';

export type ModelPlace = Pick<Account, 'id' | 'provider' | 'baseUrl' | 'ownServer'>;

const place = ['accounts', 'former-homes'] as const;
const maxKept = 50;

/**
 * Runs before an account goes. Whoever pinned a model of a server at home wanted its words to stay there, and doesn't want it
 * less once that server is gone.
 */
export function keepFormerHome({ kv, clock }: Pick<Services, 'kv' | 'clock'>, account: Account): void {
  if (!staysNearby(account)) return;
  const { id, provider, baseUrl, ownServer } = account;
  const others = formerHomes(kv).filter((one) => one.id !== id);
  kv.set(...place, [{ id, provider, baseUrl, ownServer }, ...others].slice(0, maxKept), clock.now());
}

/** The accounts, and the servers at home that were removed. */
export function placesOfModels({ accounts, kv }: Pick<Services, 'accounts' | 'kv'>): ModelPlace[] {
  const here = accounts.list();
  return [...here, ...formerHomes(kv).filter(({ id }) => !here.some((account) => account.id === id))];
}

function formerHomes(kv: KvStore): ModelPlace[] {
  return kv.get<ModelPlace[]>(...place) ?? [];
}
