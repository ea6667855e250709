import { attempt } from '../../../../common/attempt.ts';
import type { SignInContext } from '../sign-in-context.ts';

const grantPrefix = 'oauth:grant:';
const registrationPrefix = 'oauth:client:';

export type AuthMethod = 'none' | 'client_secret_basic' | 'client_secret_post';

/** As whom this PC speaks to an app's sign-in server. */
export interface ClientIdentity {
  clientId: string;
  authMethod: AuthMethod;
  tokenEndpoint: string;
  /** In the vault. */
  clientSecretId?: string;
}

/** This PC at one sign-in server. */
export interface ClientRegistration {
  issuer: string;
  clientId: string;
  redirectUri: string;
  authMethod: AuthMethod;
  /** The client secret in the vault. */
  secretId?: string;
  secretExpiresAt?: number;
  registeredAt: number;
}

/** What an app's sign-in server granted, as far as it is no secret. */
export interface GrantFacts extends ClientIdentity {
  issuer: string;
  scopes: string[];
  /** The address that the token may be sent to. */
  resource: string;
  revocationEndpoint?: string;
}

export interface AppGrant extends GrantFacts {
  /** The token in the vault: the refresh token, or the access token where the server gave no other. */
  secretId: string;
  refresh: boolean;
  label: string;
  /** By the person. Absent for a sign-in of an earlier version. */
  signedInAt?: number;
  expiresAt?: number;
}

export function grantKey(appId: string): string {
  return grantPrefix + appId;
}

export function storedGrants({ kv }: SignInContext): AppGrant[] {
  return kv.keys(grantPrefix).flatMap((key) => kv.get<AppGrant>(key) ?? []);
}

/** Nothing when its client secret has run out. */
export function storedRegistration({ kv, clock }: SignInContext, issuer: string): ClientRegistration | undefined {
  const stored = kv.get<ClientRegistration>(registrationKey(issuer));
  if (typeof stored?.clientId !== 'string') return undefined;
  return stored.secretExpiresAt !== undefined && stored.secretExpiresAt <= clock.now() ? undefined : stored;
}

export function keepRegistration({ kv }: SignInContext, registration: ClientRegistration): void {
  kv.set(registrationKey(registration.issuer), registration);
}

/** With a client id, only that client's. */
export function dropRegistration(context: SignInContext, issuer: string, clientId?: string): void {
  const key = registrationKey(issuer);
  const stored = context.kv.get<ClientRegistration>(key);
  if (!stored || (clientId !== undefined && stored.clientId !== clientId)) return;
  context.kv.delete(key);
  dropUnusedSecret(context, stored.secretId);
}

/** A client secret stays while a registration, a sign-in under way or a grant needs it. */
export function dropUnusedSecret(context: SignInContext, secretId: string | undefined): void {
  const { kv, secrets, secretsInUse = [] } = context;
  const registered = kv.keys(registrationPrefix).map((key) => kv.get<ClientRegistration>(key)?.secretId);
  const granted = storedGrants(context).map(({ clientSecretId }) => clientSecretId);
  if (secretId && ![...registered, ...secretsInUse, ...granted].includes(secretId))
    attempt(() => secrets.remove(secretId));
}

/** The server does not know this client, or no longer. */
export function isClientRefusal(code: string | undefined): boolean {
  return code === 'invalid_client' || code === 'unauthorized_client';
}

function registrationKey(issuer: string): string {
  return registrationPrefix + issuer;
}
