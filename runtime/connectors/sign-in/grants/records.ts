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
