import type { IncomingMessage } from 'node:http';
import type { PeerMode } from '../../../common/settings/choices.ts';
import { isLoopback } from '../../net/incoming/addresses.ts';
import { HttpError } from '../../net/incoming/answers.ts';
import type { HostGuard } from '../../net/incoming/host-guard.ts';
import { type RequestFacts, readRequestFacts } from '../../net/incoming/request-facts.ts';
import type { Services } from '../../services.ts';

const peerRoutes = ['/peer', '/peer/pair', '/.well-known/ostrel'];

/** What a request passes before any route or token is looked at: its host, its address and its origin. */
export class Admission {
  constructor(
    private readonly services: Services,
    private readonly guard: HostGuard,
    private readonly peerMode: () => PeerMode,
  ) {}

  /** Throws the refusal. A page of another origin may read, but neither act nor listen. */
  admitRequest(request: IncomingMessage): RequestFacts {
    const facts = this.factsOf(request);
    if (!facts) throw new HttpError(400, 'bad_request', 'Invalid request URL.');
    const onlyReads = (request.method === 'GET' || request.method === 'HEAD') && facts.path !== '/events';
    const refusal = this.refusal(request, facts, onlyReads);
    if (refusal) throw new HttpError(403, 'forbidden', refusal);
    return facts;
  }

  factsOf(request: IncomingMessage): RequestFacts | undefined {
    return readRequestFacts(request, (host) => this.guard.isServed(host));
  }

  refusal({ headers }: IncomingMessage, facts: RequestFacts, anyOrigin = false): string | undefined {
    if (!this.guard.allows(headers.host)) return 'Host not allowed.';
    if (peerRoutes.includes(facts.path)) {
      if (!this.#reachesPeerRoutes(facts)) return 'This PC does not accept linked PCs on this address.';
    } else if (!this.#reachesApp(facts)) return 'This PC accepts phones only over its tailnet.';
    return anyOrigin || this.guard.allowsOrigin(headers.origin, headers.host) ? undefined : 'Origin not allowed.';
  }

  #reachesPeerRoutes({ loopback, secure }: RequestFacts): boolean {
    if (loopback) return true;
    const mode = this.peerMode();
    return mode === 'lan' || (mode === 'tailscale' && secure);
  }

  #reachesApp({ remote, secure }: RequestFacts): boolean {
    if (isLoopback(remote)) return true;
    // With "localhost" only a connection from before the change can get here, and it must not outlive it.
    const { bind } = this.services.settings.get().pwa;
    return bind === 'lan' || (bind === 'tailscale' && secure);
  }
}
