import type { SignInKind } from '../../../common/connectors/calendar-kinds.ts';
import type { Addresses } from '../../outside/addresses.ts';

export interface OAuthPreset {
  kind: SignInKind;
  authUrl: string;
  tokenUrl: string;
  revokeUrl?: string;
  scopes: readonly string[];
  /** For the consent page. */
  params: Readonly<Record<string, string>>;
  /** Token calls name the scopes too. */
  scopeInTokenCalls: boolean;
  /** Whether what the person granted is enough to read their calendar. */
  isEnough(granted: readonly string[]): boolean;
  ownAppHint: string;
}

const googleScopes = ['calendar.app.created', 'calendar.events.readonly', 'calendar.events.owned'].map(
  (name) => `https://www.googleapis.com/auth/${name}`,
);

export function googleSignIn(addresses: Addresses): OAuthPreset {
  return {
    kind: 'google',
    authUrl: `${addresses.googleSignIn}/o/oauth2/v2/auth`,
    tokenUrl: `${addresses.googleTokens}/token`,
    revokeUrl: `${addresses.googleTokens}/revoke`,
    scopes: googleScopes,
    params: { access_type: 'offline', prompt: 'consent' },
    scopeInTokenCalls: false,
    isEnough: (granted) => googleScopes.some((scope) => granted.includes(scope)),
    ownAppHint:
      'If Google says the Tamsel app is not verified or has too many test users, use your own Google app: Settings › Calendar › Advanced.',
  };
}

export function microsoftSignIn(addresses: Addresses): OAuthPreset {
  const tenant = `${addresses.microsoftSignIn}/common/oauth2/v2.0`;
  return {
    kind: 'microsoft',
    authUrl: `${tenant}/authorize`,
    tokenUrl: `${tenant}/token`,
    scopes: ['offline_access', 'User.Read', 'Calendars.ReadWrite'],
    params: { prompt: 'select_account' },
    scopeInTokenCalls: true,
    // Some answers name a scope with its service before it: "https://graph.microsoft.com/Calendars.Read".
    isEnough: (granted) => granted.some((scope) => /(^|\/)calendars\.read(write)?$/i.test(scope)),
    ownAppHint:
      'If your work or school needs an admin to allow the Tamsel app, use your own Microsoft app: Settings › Calendar › Advanced.',
  };
}

/** Where the vault says that a sign-in's token goes. */
export function tokenHost({ tokenUrl }: OAuthPreset): string {
  return new URL(tokenUrl).hostname;
}
