export interface OAuthPreset {
  kind: 'google' | 'microsoft';
  /** In texts, such as "Google sign-in expired". */
  name: 'Google' | 'Microsoft';
  /** Of the connected calendar and its secret. */
  label: 'Google Calendar' | 'Outlook';
  authUrl: string;
  tokenUrl: string;
  tokenHost: string;
  revokeUrl?: string;
  scopes: readonly string[];
  /** For the consent page. */
  params: Readonly<Record<string, string>>;
  /** Token calls name the scopes too. */
  scopeInTokenCalls: boolean;
  grantsCalendar(scopes: readonly string[]): boolean;
  ownAppHint: string;
}

export interface OAuthClient {
  clientId: string;
  clientSecret?: string;
}
