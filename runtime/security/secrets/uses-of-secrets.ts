import { isPlainObject } from '../../../common/json.ts';
import { githubSecretId } from '../../../common/methods/github.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import type { SecretUse } from '../../../common/secrets/secret-uses.ts';
import type { Services } from '../../services.ts';
import { searchSecret } from './search-secret.ts';
import { audioPortSecretId } from './secret-refusal.ts';
import { serviceAccountId, teamKeyId } from './team-secrets.ts';

export type KnowsUses = Pick<Services, 'apps' | 'computer' | 'kv' | 'secrets' | 'settings'>;

/** What works with each stored secret on this PC, by its id. A login or card is used when one of its fields is. */
export function usesOfSecrets({ apps, computer, kv, secrets, settings }: KnowsUses): Map<string, Set<SecretUse>> {
  const { store } = secrets;
  const { calendar, providers } = settings.get();
  const named: Record<SecretUse, unknown[]> = {
    // A connection with a fault in its entry has no account until it is mended.
    account: [...store.idsNamedIn('accounts'), ...secretHandleIds(JSON.stringify(providers ?? {}))],
    bridge: store.idsNamedIn('bridges'),
    calendar: [...store.idsNamedIn('calendar_sources'), calendar?.googleSecretId],
    appSignIn: appSignInIds(kv),
    feedback: [teamKeyId, serviceAccountId],
    app: apps.secretIds('mcp'),
    mailbox: apps.secretIds('mail'),
    github: [githubSecretId],
    audioPort: [audioPortSecretId],
    search: [searchSecret(secrets)?.secret.id],
    restart: [computer.signIn?.config()?.secretId],
  };
  const uses = new Map<string, Set<SecretUse>>();
  for (const [use, ids] of Object.entries(named) as [SecretUse, unknown[]][]) {
    for (const id of ids) {
      const row = typeof id === 'string' ? store.secret(id) : undefined;
      for (const used of row ? [row.id, row.groupId] : []) {
        if (used) uses.set(used, (uses.get(used) ?? new Set()).add(use));
      }
    }
  }
  return uses;
}

/**
 * What is no other PC's: there nobody would renew it, and nothing would keep agents from it. A token that two PCs
 * renew is lost to both.
 */
export function ownCredentialIds({ secrets, kv }: Pick<Services, 'secrets' | 'kv'>): Set<unknown> {
  return new Set([audioPortSecretId, ...secrets.store.idsOfThisPc(), ...appSignInIds(kv)]);
}

function appSignInIds(kv: Services['kv']): unknown[] {
  return kv
    .list('apps', 'oauth:')
    .flatMap(({ value }) => (isPlainObject(value) ? [value.secretId, value.clientSecretId] : []));
}
