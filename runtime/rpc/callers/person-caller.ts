import type { Person } from '../../../common/records/person.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

/** The colleague who calls; nothing for any other caller. Refuses once their access has ended. */
export function personCallerOf({ scope, services }: RpcContext): Person | undefined {
  return scope.kind === 'person' ? services.people.caller(scope) : undefined;
}
