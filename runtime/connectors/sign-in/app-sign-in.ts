import type { Clock } from '../../../common/time/clock.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type { McpAuthRequired } from '../mcp/mcp-errors.ts';
import type { AppsKv } from './apps-kv.ts';

export interface AppSignInOptions {
  secrets: SecretVault;
  kv: AppsKv;
  clock: Clock;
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

export function createAppSignIn(_options: AppSignInOptions): AppSignIn {
  return {
    begin: async () => refuseNotBuilt('AppSignIn'),
    authHeaders: async () => ({}),
    hasGrant: () => false,
    invalidate() {},
    async forget() {},
    close() {},
  };
}
