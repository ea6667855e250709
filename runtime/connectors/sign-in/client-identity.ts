import { OAuthUnsupported } from '../mcp/mcp-errors.ts';
import type { AppSignInOptions } from './app-sign-in.ts';
import type { AuthServer } from './discovery/auth-server.ts';
import type { ClientIdentity, ClientRegistration } from './grants/records.ts';
import { storedRegistration } from './grants/registrations.ts';
import { registerClient } from './register-client.ts';

/** Without a `redirectUri`, the server sends its answer to any port of this PC. */
type KnownClient = Pick<ClientRegistration, 'clientId' | 'authMethod' | 'secretId'> & { redirectUri?: string };

/** As whom the server knows this PC already. Throws when it neither does nor can. */
export function knownClient(options: AppSignInOptions, server: AuthServer): KnownClient | undefined {
  const { registrationEndpoint, clientIdMetadataDocument, issuer } = server;
  if (!registrationEndpoint && clientIdMetadataDocument && options.clientMetadataUrl) {
    return { clientId: options.clientMetadataUrl, authMethod: 'none' };
  }
  const known = storedRegistration(options, issuer);
  if (!known && !registrationEndpoint) throw new OAuthUnsupported();
  return known;
}

/** The known client when the server would answer it at this address, else a new one. */
export async function clientAt(
  redirectUri: string,
  known: KnownClient | undefined,
  server: AuthServer,
  options: AppSignInOptions,
): Promise<ClientIdentity & { isNew: boolean }> {
  const isNew = !known || (known.redirectUri !== undefined && known.redirectUri !== redirectUri);
  if (isNew && !server.registrationEndpoint) throw new OAuthUnsupported();
  const client = isNew ? await registerClient(options, server, { clientName: options.clientName, redirectUri }) : known;
  const { clientId, authMethod, secretId: clientSecretId } = client;
  return { clientId, authMethod, clientSecretId, tokenEndpoint: server.tokenEndpoint, isNew };
}
