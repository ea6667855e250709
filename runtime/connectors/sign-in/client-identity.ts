import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { HttpFailure, httpJson } from '../../net/outgoing/http-json.ts';
import { OAuthUnsupported } from '../mcp/mcp-errors.ts';
import type { AppSignInOptions } from './app-sign-in.ts';
import type { AuthServer } from './discovery/auth-server.ts';
import type { AuthMethod, ClientIdentity, ClientRegistration } from './grants/registrations.ts';
import { dropRegistration, keepRegistration, storedRegistration } from './grants/registrations.ts';
import { signInServer } from './grants/token-request.ts';
import type { SignInContext } from './sign-in-context.ts';

const maxClientIdChars = 500;
const secretMethods = ['client_secret_basic', 'client_secret_post'] as const;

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

/** Makes this PC known to a sign-in server, in place of any older registration there. */
async function registerClient(
  context: SignInContext,
  server: AuthServer,
  { clientName, redirectUri }: { clientName: string; redirectUri: string },
): Promise<ClientRegistration> {
  const { issuer, registrationEndpoint, grantTypesSupported: grantTypes } = server;
  if (!registrationEndpoint) throw new OstrelError('unavailable', `${signInServer} does not register new apps.`);
  const asked = methodToAskFor(server);
  const json = {
    client_name: firstChars(clientName, 80),
    redirect_uris: [redirectUri],
    grant_types: ['authorization_code', ...(grantTypes?.includes('refresh_token') === false ? [] : ['refresh_token'])],
    response_types: ['code'],
    token_endpoint_auth_method: asked,
    application_type: 'native',
  };
  const answer = asObject(
    await httpJson(registrationEndpoint, { json, fetch: context.fetch }, signInServer).catch((error) => {
      if (!(error instanceof HttpFailure)) throw error;
      throw new OstrelError('unavailable', `${signInServer} refused to register Tamsel (${error.message}).`);
    }),
  );
  const clientId = asText(answer.client_id);
  if (!clientId || clientId.length > maxClientIdChars) {
    throw new OstrelError('unavailable', `${signInServer} sent a registration that could not be read.`);
  }

  const secret = asText(answer.client_secret);
  const authMethod = secret ? methodGranted(answer.token_endpoint_auth_method, asked, server) : 'none';
  const expiresAt = Number(answer.client_secret_expires_at) * secondMs;
  dropRegistration(context, issuer);
  const registration = {
    issuer,
    clientId,
    redirectUri,
    authMethod,
    ...(authMethod !== 'none' && {
      secretId: await saveSecret(context, server, secret),
      ...(expiresAt > 0 && { secretExpiresAt: expiresAt }),
    }),
    registeredAt: context.clock.now(),
  };
  keepRegistration(context, registration);
  return registration;
}

function methodToAskFor({ authMethodsSupported: known }: AuthServer): AuthMethod {
  if (!known || known.includes('none')) return 'none';
  return secretMethods.find((method) => known.includes(method)) ?? 'none';
}

/** Some servers give a secret without saying how it is sent. */
function methodGranted(named: unknown, asked: AuthMethod, { authMethodsSupported: known }: AuthServer): AuthMethod {
  if (named === 'none') return 'none';
  const granted = secretMethods.find((method) => method === named);
  if (granted || asked !== 'none') return granted ?? asked;
  const postOnly = known?.includes('client_secret_post') && !known.includes('client_secret_basic');
  return postOnly ? 'client_secret_post' : 'client_secret_basic';
}

async function saveSecret({ secrets }: SignInContext, { tokenEndpoint }: AuthServer, value: string): Promise<string> {
  const source = new URL(tokenEndpoint).hostname;
  const label = cutText(`Sign-in registration at ${source}`, 120);
  return (await secrets.save({ label, kind: 'token', value, source })).id;
}
