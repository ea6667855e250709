import { OstrelError } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import { defaultBaseUrl } from '../../../common/models/provider-catalog.ts';
import type { Account } from '../../../common/records/account.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { secretHandle, secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { keySecretId } from '../../models/accounts/keys/key-secrets.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import { appCredentialIds } from '../../security/secrets/app-credential-ids.ts';
import { siteRefusal } from '../../security/secrets/foreign-site.ts';
import { rulesOfKind } from '../../security/secrets/kind-rules.ts';
import { secretRefusal } from '../../security/secrets/secret-refusal.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { personName } from '../../visibility/member-names.ts';

interface KeyUse {
  provider: string;
  baseUrl?: string;
  apiKey?: string;
}

/** A test with a handle sends a stored secret to a server of the caller's choice. */
export const openUnlessStoredKey: AgentNeed = ({ apiKey }) => (secretIdOf(trimmed(apiKey)) ? 'accounts' : 'open');

/**
 * Accounts read their keys in the system's name. So an agent may name only a secret that it could use
 * itself, and one of the app's own only for the server that already gets it.
 */
export function guardStoredKey({ scope, services }: RpcContext, use: KeyUse): void {
  const id = secretIdOf(use.apiKey);
  const agentId = callingAgentId(scope);
  const found = id && agentId ? services.secrets.find(id) : undefined;
  if (!agentId || !found) return;
  const { row, group } = found;
  const ref = { id: row.id, kind: row.kind, groupKind: group?.kind, route: (group ?? row).route };
  const server = originOf(use);
  // A key may come from another site than the one that takes it; nobody has such a use for a password.
  const refusal =
    secretRefusal(services.security.current(), ref, agentId, personName(services)) ??
    (rulesOfKind(row.kind).isKey ? undefined : siteRefusal(services, found, tryParseUrl(server ?? '')?.hostname));
  if (refusal) throw new OstrelError('forbidden', refusal);

  const getsItAlready = (account: Account) =>
    keySecretId(account.secretId ?? '') === id && originOf(account) === server;
  if (!appCredentialIds(services).has(row.id) || (server && services.accounts.list().some(getsItAlready))) return;
  throw new OstrelError(
    'forbidden',
    `${secretHandle(row.id)} is a secret that Tamsel itself uses. Only the person can send it to another server.`,
  );
}

function originOf({ provider, baseUrl }: KeyUse): string | undefined {
  return tryParseUrl(baseUrl?.trim() || defaultBaseUrl(provider) || '')?.origin;
}
