import { OstrelError } from '../../../common/errors.ts';
import type { ExternalScope } from '../../../common/rpc.ts';
import { externalSendOnly, externalTokenLive } from '../../org/external/external-agent-auth.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { colleagueCallerOf } from './colleague-caller.ts';

/** For methods that read: a connection can outlive the access it was opened with. */
export function requireLiveCaller(context: RpcContext): void {
  colleagueCallerOf(context);
  if (context.scope.kind === 'external' && externalSendOnly(context.services, requireExternal(context))) {
    refuse('This automatic sender may only send messages into its chat.', 'send_only');
  }
}

/** The outside agent that calls, while it is still in its chat. */
export function requireExternal({ scope, services }: RpcContext): ExternalScope {
  if (scope.kind !== 'external') throw new OstrelError('forbidden', 'Only external agents use this.');
  return externalTokenLive(services, scope)
    ? scope
    : refuse('This external agent is no longer in the chat.', 'removed');
}

function refuse(message: string, reason: string): never {
  throw new OstrelError('forbidden', message, { details: { reason } });
}
