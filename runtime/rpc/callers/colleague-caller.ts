import { OstrelError } from '../../../common/errors.ts';
import type { Person } from '../../../common/records/person.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { colleagueReads, ownerReads, type Reader } from '../../visibility/readers.ts';

/** The colleague who calls; nothing for any other caller. Refuses once their access has ended. */
export function colleagueCallerOf({ scope, services }: RpcContext): Person | undefined {
  return scope.kind === 'person' ? services.people.caller(scope) : undefined;
}

/** What a call lists of the company. */
export function readerOfCall(context: RpcContext): Reader {
  const colleague = colleagueCallerOf(context);
  return colleague ? colleagueReads(context.services.db, colleague) : ownerReads;
}

/** The first step of every colleague's variant of a method. */
export function requireColleague(context: RpcContext): Person {
  const colleague = colleagueCallerOf(context);
  if (!colleague) throw new OstrelError('forbidden', 'Only people of the organisation use this.');
  return colleague;
}
