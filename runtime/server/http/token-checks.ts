import type { AppToken } from '../../../common/app-token.ts';
import { errorText } from '../../../common/errors.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import type { PwaService } from '../../devices/web-app/pwa-service.ts';
import { tokensEqual } from '../../net/incoming/bearer-token.ts';
import type { RequestFacts } from '../../net/incoming/request-facts.ts';
import type { ExternalAgentAuth } from '../../org/external/external-agent-auth.ts';
import type { Services } from '../../services.ts';

interface TokenSources {
  services: Services;
  pwa: Pick<PwaService, 'authenticate' | 'revoked'>;
  externals: ExternalAgentAuth;
  launchToken: AppToken;
  personToken: AppToken;
}

export type TokenOrigin = Pick<RequestFacts, 'loopback' | 'secure'>;

/** Turns a bearer token into its caller, the same way for every route. A check that fails admits nobody. */
export class TokenChecks {
  constructor(private readonly sources: TokenSources) {}

  /** The owner, a device or a colleague. The owner's tokens count only from this computer. */
  authenticate(token: string | undefined, { loopback, secure }: TokenOrigin): CallerScope | undefined {
    const { services, pwa, launchToken, personToken } = this.sources;
    if (!token) return undefined;
    if (tokensEqual(token, personToken)) return loopback ? { kind: 'owner', person: true } : undefined;
    if (tokensEqual(token, launchToken)) return loopback ? { kind: 'owner' } : undefined;
    return this.#attempt('device token check failed', () => {
      const caller = pwa.authenticate(token, loopback) ?? services.people.authenticate(token);
      return caller && (caller.kind === 'owner' ? caller : { ...caller, secure });
    });
  }

  /** Also outside agents, and it tells a revoked token from an unknown one. */
  bearerScope(token: string | undefined, origin: TokenOrigin): CallerScope | 'revoked' | undefined {
    const { services, pwa, externals } = this.sources;
    if (!token) return undefined;
    return this.#attempt('bearer token check failed', () => {
      const scope = this.authenticate(token, origin) ?? externals.authenticate(token, origin.loopback, origin.secure);
      if (scope) return scope;
      return pwa.revoked(token) || services.people.revoked(token) || externals.revoked(token) ? 'revoked' : undefined;
    });
  }

  isOwnerToken(token: string): boolean {
    return tokensEqual(token, this.sources.launchToken) || tokensEqual(token, this.sources.personToken);
  }

  #attempt<T>(failure: string, check: () => T): T | undefined {
    try {
      return check();
    } catch (error) {
      this.sources.services.log.error(failure, { error: errorText(error) });
      return undefined;
    }
  }
}
