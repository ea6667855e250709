import { OstrelError } from '../../../common/errors.ts';
import type { Person } from '../../../common/records/person.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';

/** The colleague who calls; nothing for any other caller. Refuses once their access has ended. */
export function personCallerOf({ scope, services }: RpcContext): Person | undefined {
  return scope.kind === 'person' ? services.people.caller(scope) : undefined;
}

/** The first step of every colleague's variant of a method. */
export function requirePerson(context: RpcContext): Person {
  const person = personCallerOf(context);
  if (!person) throw new OstrelError('forbidden', 'Only people of the organisation use this.');
  return person;
}
