import { randomInt } from 'node:crypto';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asText } from '../../../common/json.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import {
  type ConsentAnswer,
  type LoopbackListener,
  startLoopbackListener,
} from '../../net/incoming/loopback-listener.ts';
import { HttpFailure, httpJson } from '../../net/outgoing/http-json.ts';
import { type McpAuthRequired, OAuthUnsupported } from '../mcp/mcp-errors.ts';
import type { AppsKv } from './apps-kv.ts';
import type { AuthServer } from './discovery/auth-server.ts';
import { discover, type SignInTarget } from './discovery/discover.ts';
import { AppGrants } from './grants/app-grants.ts';
import {
  type AuthMethod,
  type ClientIdentity,
  type ClientRegistration,
  dropRegistration,
  dropUnusedSecret,
  type GrantFacts,
  isClientRefusal,
  keepRegistration,
  storedGrants,
  storedRegistration,
} from './grants/registrations.ts';
import { signInServer, type TokenAnswer, tokenRequest, wordsOf } from './grants/token-request.ts';
import type { SignInContext } from './sign-in-context.ts';

/** The maker's published client document names them too. */
const [firstPort, lastPort] = [33418, 33478];
const portKey = 'oauth:port';
const allPorts = Array.from({ length: lastPort - firstPort + 1 }, (_, step) => firstPort + step);
const maxScopes = 100;
const maxScopeChars = 200;
/** With it, a server gives a refresh token. */
const offlineAccess = 'offline_access';

const maxClientIdChars = 500;
const secretMethods = ['client_secret_basic', 'client_secret_post'] as const;

export interface AppSignInOptions extends SignInContext {
  /** The name under which this program registers at an app's sign-in server. */
  clientName: string;
  /** The published document that some sign-in servers take in place of a registration; nothing until there is one. */
  clientMetadataUrl?: string;
}

export interface SignInRequest {
  appId: string;
  appName: string;
  challenge: McpAuthRequired;
  resourceUrl: string;
  /** As in the app's `McpHttpTarget`. */
  home?: string;
}

export interface StartedSignIn {
  /** For the person's browser. */
  authUrl: string;
  /** Settles when the app is signed in, or with the failure. */
  done: Promise<void>;
  cancel(): void;
}

/** Signs the person in to remote apps in their browser, and keeps what was granted. */
export interface AppSignIn {
  begin(request: SignInRequest): Promise<StartedSignIn>;
  /** Empty without a grant that covers the address. May throw `ReconnectNeeded`. */
  authHeaders(appId: string, url?: string): Promise<{ authorization?: string }>;
  hasGrant(appId: string): boolean;
  /** The next header gets a fresh access token. */
  invalidate(appId: string): void;
  /** Revokes and removes the app's grant. */
  forget(appId: string): Promise<void>;
  /** Ends every open sign-in. */
  close(): void;
}

export function createAppSignIn(given: AppSignInOptions): AppSignIn {
  const secretsInUse = new Set<string>();
  const options = { ...given, secretsInUse };
  const grants = new AppGrants(options);
  /** By app, which has one at most. */
  const open = new Map<string, LoopbackListener>();
  /** The last one begun for each app: another that takes longer to begin must not end it. */
  const newest = new Map<string, SignInRequest>();

  function end(appId: string, listener = open.get(appId), failure?: Error): void {
    if (open.get(appId) === listener) open.delete(appId);
    listener?.close(failure);
  }

  async function begin(request: SignInRequest): Promise<StartedSignIn> {
    const { appId, appName, challenge, resourceUrl, home } = request;
    newest.set(appId, request);
    end(appId, open.get(appId), replaced());
    const { resourceMetadata } = challenge;
    const target = await discover(options.fetch, { resourceUrl, home, resourceMetadata });
    const { server, resource } = target;
    const scopes = scopesToAsk(challenge, target, grants.get(appId)?.scopes);
    const known = knownClient(options, server);
    const listener = await startLoopbackListener({
      ports: callbackPorts(options.kv, known?.redirectUri),
      verify: (query) => issuerProblem(query.get('iss'), server),
    });
    const { isNew, ...client } = await clientAt(listener.redirectUri, known, server, options).catch((error) => {
      listener.close();
      throw error;
    });
    if (newest.get(appId) !== request) {
      listener.close();
      throw replaced();
    }
    if (client.clientSecretId) secretsInUse.add(client.clientSecretId);
    keepFreePort(listener, isNew);
    open.set(appId, listener);

    const { issuer, revocationEndpoint } = server;
    const facts: GrantFacts = { ...client, issuer, scopes, resource, revocationEndpoint };
    const answer = listener.answer.catch((error) => {
      // The server may have forgotten this PC, and shown the person an error in place of its page.
      if (!isNew && wasGivenUp(error)) dropRegistration(options, issuer, client.clientId);
      throw error;
    });
    const done = finish(appId, appName, listener, answer, facts);
    done.catch(() => {});
    const authUrl = listener.address(server.authorizationEndpoint, {
      response_type: 'code',
      client_id: client.clientId,
      scope: scopes.join(' ') || undefined,
      resource,
      prompt: scopes.includes(offlineAccess) ? 'consent' : undefined,
    });
    return { authUrl, done, cancel: () => end(appId, listener) };
  }

  async function finish(
    appId: string,
    appName: string,
    listener: LoopbackListener,
    answer: Promise<ConsentAnswer>,
    facts: GrantFacts,
  ): Promise<void> {
    try {
      const tokens = await exchangeCode(options, facts, await answer);
      if (open.get(appId) !== listener) throw new OstrelError('cancelled', 'The sign-in was cancelled.');
      await grants.save(appId, appName, facts, tokens);
    } finally {
      if (open.get(appId) === listener) open.delete(appId);
      const { clientSecretId = '' } = facts;
      if (secretsInUse.delete(clientSecretId)) dropUnusedSecret(options, clientSecretId);
    }
  }

  /** A port that another sign-in holds just now stays the usual one. */
  function keepFreePort({ port }: LoopbackListener, isNew: boolean): void {
    const usual = usualPort(options.kv);
    const isHeld = [...open.values()].some((listener) => listener.port === usual);
    if (usual === undefined || (isNew && !isHeld)) keepPort(options.kv, port);
  }

  return {
    begin,
    authHeaders: (appId, url) => grants.header(appId, url),
    hasGrant: (appId) => grants.has(appId),
    invalidate: (appId) => grants.invalidate(appId),
    async forget(appId) {
      newest.delete(appId);
      end(appId);
      const grant = grants.get(appId);
      await grants.forget(appId);
      if (!grant || storedGrants(options).some(({ clientId }) => clientId === grant.clientId)) return;
      dropRegistration(options, grant.issuer, grant.clientId);
    },
    close() {
      newest.clear();
      for (const appId of [...open.keys()]) end(appId);
    },
  };
}

function replaced(): OstrelError {
  return new OstrelError('cancelled', 'The sign-in was replaced by a new one.', { details: { replaced: true } });
}

function wasGivenUp(error: unknown): boolean {
  if (!(error instanceof OstrelError) || error.details?.replaced) return false;
  return error.code === 'timeout' || error.code === 'cancelled';
}

function issuerProblem(named: string | null, { issuer, issParameter }: AuthServer): OstrelError | undefined {
  if (named === null && !issParameter) return undefined;
  if (named === issuer) return undefined;
  const problem = named === null ? 'did not name its server' : 'came from a different server';
  return new OstrelError('forbidden', `The sign-in answer ${problem}. Try again.`);
}

/**
 * The ports to try for a sign-in's answer. A server that knows this PC takes the answer to the registered port alone,
 * so one port is kept for all of them as long as it is free.
 */
function callbackPorts(kv: AppsKv, registeredUri: string | undefined): number[] {
  const start = allPorts.indexOf(usualPort(kv) ?? randomInt(firstPort, lastPort + 1));
  const registered = allPorts.filter((port) => port === Number(registeredUri && new URL(registeredUri).port));
  return [...new Set([...registered, ...allPorts.slice(start), ...allPorts.slice(0, start)])];
}

function usualPort(kv: AppsKv): number | undefined {
  return allPorts.find((port) => port === kv.get(portKey));
}

function keepPort(kv: AppsKv, port: number): void {
  kv.set(portKey, port);
}

async function exchangeCode(
  context: SignInContext,
  grant: GrantFacts,
  { code, verifier, redirectUri }: ConsentAnswer,
): Promise<TokenAnswer> {
  const fields = { code, code_verifier: verifier, redirect_uri: redirectUri, resource: grant.resource };
  try {
    return await tokenRequest(context, grant, { grant_type: 'authorization_code', ...fields });
  } catch (error) {
    if (!(error instanceof HttpFailure)) throw error;
    if (isClientRefusal(error.code)) dropRegistration(context, grant.issuer, grant.clientId);
    throw new OstrelError('unavailable', `The sign-in could not be finished (${error.message}). Try again.`);
  }
}

/** What the app asks for, else all that it knows. More access is asked for on top of what was granted. */
function scopesToAsk(
  { status, scope }: McpAuthRequired,
  { scopesSupported = [], server }: SignInTarget,
  granted: readonly string[] = [],
): string[] {
  const asked = wordsOf(scope).filter((one) => one.length <= maxScopeChars);
  const scopes = new Set(asked.length > 0 ? asked : scopesSupported);
  if (status === 403) for (const one of granted) scopes.add(one);
  if (scopes.size > 0 && server.scopesSupported?.includes(offlineAccess)) scopes.add(offlineAccess);
  return [...scopes].slice(0, maxScopes);
}

/** Without a `redirectUri`, the server sends its answer to any port of this PC. */
type KnownClient = Pick<ClientRegistration, 'clientId' | 'authMethod' | 'secretId'> & { redirectUri?: string };

/** As whom the server knows this PC already. Throws when it neither does nor can. */
function knownClient(options: AppSignInOptions, server: AuthServer): KnownClient | undefined {
  const { registrationEndpoint, clientIdMetadataDocument, issuer } = server;
  if (!registrationEndpoint && clientIdMetadataDocument && options.clientMetadataUrl) {
    return { clientId: options.clientMetadataUrl, authMethod: 'none' };
  }
  const known = storedRegistration(options, issuer);
  if (!known && !registrationEndpoint) throw new OAuthUnsupported();
  return known;
}

/** The known client when the server would answer it at this address, else a new one. */
async function clientAt(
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
