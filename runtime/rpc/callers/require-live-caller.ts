import { refuseNotBuilt } from '../../not-built.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { personCallerOf } from './person-caller.ts';

/** A connection can outlive the access it was opened with. */
export function requireLiveCaller(context: RpcContext): void {
  if (context.scope.kind === 'external') refuseNotBuilt('externalTokenLive');
  personCallerOf(context);
}
