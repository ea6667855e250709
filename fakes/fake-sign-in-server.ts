import { createServer, type Server } from 'node:http';
import { InvalidGrantError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import type { AuthorizationParams, OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js';
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js';
import type { OAuthClientInformationFull, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

/** Where the person signs in to an app: the protocol maker's own server, with somebody who always agrees. */
export class FakeSignInServer implements OAuthServerProvider {
  readonly clients = new Map<string, OAuthClientInformationFull>();
  readonly accessTokens = new Set<string>();
  readonly refreshTokens = new Set<string>();
  readonly revoked: string[] = [];
  /** The pages that the person was shown. */
  readonly asked: AuthorizationParams[] = [];
  lifeSeconds = 3600;
  /** What the person says instead of yes. */
  error?: string;

  readonly #codes = new Map<string, AuthorizationParams>();
  #server?: Server;

  readonly clientsStore = {
    getClient: (id: string) => this.clients.get(id),
    registerClient: (client: OAuthClientInformationFull) => {
      this.clients.set(client.client_id, client);
      return client;
    },
  };

  /** Gives the address of the details that the app names in its 401. */
  async listen(appUrl: string): Promise<string> {
    const app = createMcpExpressApp();
    this.#server = createServer(app);
    const issuer = await listenOnLoopback(this.#server);
    const [issuerUrl, resourceServerUrl] = [new URL(issuer), new URL(appUrl)];
    app.use(
      mcpAuthRouter({ provider: this, issuerUrl, resourceServerUrl, scopesSupported: ['read', 'offline_access'] }),
    );
    return `${issuer}/.well-known/oauth-protected-resource${resourceServerUrl.pathname}`;
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  async authorize(...[, params, response]: Parameters<OAuthServerProvider['authorize']>): Promise<void> {
    const code = crypto.randomUUID();
    this.asked.push(params);
    this.#codes.set(code, params);
    const answer = new URLSearchParams({
      ...(this.error ? { error: this.error } : { code }),
      state: params.state ?? '',
    });
    response.redirect(`${params.redirectUri}?${answer}`);
  }

  async challengeForAuthorizationCode(_: OAuthClientInformationFull, code: string): Promise<string> {
    const params = this.#codes.get(code);
    if (!params) throw new InvalidGrantError('Unknown code');
    return params.codeChallenge;
  }

  async exchangeAuthorizationCode(_: OAuthClientInformationFull, code: string): Promise<OAuthTokens> {
    this.#codes.delete(code);
    return this.#tokens();
  }

  /** Each refresh token works once. */
  async exchangeRefreshToken(_: OAuthClientInformationFull, token: string): Promise<OAuthTokens> {
    if (!this.refreshTokens.delete(token)) throw new InvalidGrantError('Unknown refresh token');
    return this.#tokens();
  }

  async verifyAccessToken(token: string) {
    return { token, clientId: '', scopes: [] };
  }

  async revokeToken(_: OAuthClientInformationFull, { token }: { token: string }): Promise<void> {
    this.revoked.push(token);
  }

  #tokens(): OAuthTokens {
    const [access, refresh] = [`access-${crypto.randomUUID()}`, `refresh-${crypto.randomUUID()}`];
    this.accessTokens.add(access);
    this.refreshTokens.add(refresh);
    return { access_token: access, refresh_token: refresh, token_type: 'bearer', expires_in: this.lifeSeconds };
  }
}
