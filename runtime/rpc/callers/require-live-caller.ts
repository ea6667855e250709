import { OstrelError } from '../../../common/errors.ts';
import { externalSendOnly, externalTokenLive } from '../../org/external/external-agent-auth.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { personCallerOf } from './person-caller.ts';

/** For methods that read: a connection can outlive the access it was opened with. */
export function requireLiveCaller(context: RpcContext): void {
  const { services, scope } = context;
  personCallerOf(context);
  if (scope.kind !== 'external') return;
  if (!externalTokenLive(services, scope)) refuse('This external agent is no longer in the chat.', 'removed');
  if (externalSendOnly(services, scope))
    refuse('This automatic sender may only send messages into its chat.', 'send_only');
}

function refuse(message: string, reason: string): never {
  throw new OstrelError('forbidden', message, { details: { reason } });
}
