import type { AppToken } from '../../../common/app-token.ts';
import { errorText } from '../../../common/errors.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { PwaService } from '../../devices/web-app/pwa-service.ts';
import { tokensEqual } from '../../net/incoming/bearer-token.ts';
import type { RequestFacts } from '../../net/incoming/request-facts.ts';
import type { ExternalAgentAuth } from '../../org/external/external-agent-auth.ts';
import type { Services } from '../../services.ts';
import { type AccessProof, hashOfMark, ProvenKey } from '../../storage/devices/token-rows.ts';

interface TokenSources {
  services: Services;
  pwa: Pick<PwaService, 'authenticate' | 'revoked'>;
  externals: ExternalAgentAuth;
  launchToken: AppToken;
  personToken: AppToken;
}

/** Keys that came over plain http. */
const plainKeys = 'http.plainKeys';

export type TokenOrigin = Pick<RequestFacts, 'loopback' | 'secure'>;

/** Turns a bearer token, or the key that a page has proved, into its caller, the same way for every route. A check that fails admits nobody. */
export class TokenChecks {
  constructor(private readonly sources: TokenSources) {}

  /** The owner, a device or a colleague. The owner's tokens count only from this computer. */
  authenticate(shown: AccessProof | undefined, { loopback, secure }: TokenOrigin): CallerScope | undefined {
    const { services, pwa, launchToken, personToken } = this.sources;
    if (!shown) return undefined;
    if (tokensEqual(shown, personToken)) return loopback ? { kind: 'owner', person: true } : undefined;
    if (tokensEqual(shown, launchToken)) return loopback ? { kind: 'owner' } : undefined;
    return this.#attempt('device token check failed', () => {
      const caller = pwa.authenticate(shown, loopback) ?? services.people.authenticate(shown);
      return caller && (caller.kind === 'owner' ? caller : { ...caller, secure: this.#staysSecure(shown, secure) });
    });
  }

  /** Also outside agents, and it tells a revoked token from an unknown one. */
  bearerScope(shown: AccessProof | undefined, origin: TokenOrigin): CallerScope | 'revoked' | undefined {
    const { services, pwa, externals } = this.sources;
    if (!shown) return undefined;
    return this.#attempt('bearer token check failed', () => {
      const known = this.authenticate(shown, origin);
      if (known) return known;
      const outsider = typeof shown === 'string' && externals.authenticate(shown, origin.loopback, origin.secure);
      if (outsider) return outsider;
      const isRevoked = pwa.revoked(shown) || services.people.revoked(shown);
      return isRevoked || (typeof shown === 'string' && externals.revoked(shown)) ? 'revoked' : undefined;
    });
  }

  isOwnerToken(shown: AccessProof): boolean {
    return tokensEqual(shown, this.sources.launchToken) || tokensEqual(shown, this.sources.personToken);
  }

  /** The hash of the token that a page has: by the hash of that it says which, and gives nothing of it away. */
  hashOfMark(mark: unknown): string | undefined {
    const { services, launchToken, personToken } = this.sources;
    const owners = [launchToken, personToken].map(sha256Hex);
    return owners.find((hash) => sha256Hex(hash) === mark) ?? hashOfMark(services.db, mark);
  }

  /**
   * A page's key belongs to the address that the page came from. Over plain http somebody else may have got it, also on
   * this computer, by taking the port while the runtime was off: from then on it counts as secure nowhere.
   */
  #staysSecure(shown: AccessProof, secure: boolean): boolean {
    if (!(shown instanceof ProvenKey)) return secure;
    const { kv, clock } = this.sources.services;
    const wasPlain = kv.get(plainKeys, shown.text) !== undefined;
    if (!secure && !wasPlain) kv.set(plainKeys, shown.text, true, clock.now());
    return secure && !wasPlain;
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
