import type { Clock } from '../../../common/time/clock.ts';
import type { ModelFetch } from '../../net/outgoing/stream-fetch.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type { AppsKv } from './apps-kv.ts';

export interface SignInContext {
  secrets: SecretVault;
  kv: AppsKv;
  clock: Clock;
  fetch: ModelFetch;
  /** The client secrets of sign-ins under way. */
  secretsInUse?: Set<string>;
}
