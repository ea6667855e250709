import type { ExternalScope } from '../../../common/rpc.ts';
import type { Services } from '../../server/services.ts';

/** The token checks of outside agents, as the HTTP server uses them. */
export interface ExternalAgentAuth {
  authenticate(token: string, loopback: boolean, secure: boolean): ExternalScope | undefined;
  revoked(token: string): boolean;
  /** Reports a revoked member, or (without `memberId`) a deleted chat. Gives the function that stops it. */
  watch(onRemoved: (removed: { conversationId: string; memberId?: string }) => void): () => void;
}

/** Outside agents cannot be admitted yet, so no token is theirs. */
export function externalAgentAuth(_services: Services): ExternalAgentAuth {
  return { authenticate: () => undefined, revoked: () => false, watch: () => () => {} };
}
