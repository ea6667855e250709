import { readId, readOptionalNumber } from '../../../common/fields/params.ts';
import { maxAuditEntries } from '../../org/people/people-store.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takes } from '../schema.ts';
import { managedPersonId } from './managed-person.ts';

const auditParams = takes(
  'Lists what was changed about a person and by whom, the newest first.',
  { id: is.id, limit: nullable(is.integer(1, maxAuditEntries)) },
  ['id'],
);

export function addPersonAudit(registry: RpcRegistry): void {
  registry.add(
    'people.audit',
    { agent: 'open', secure: true, person: 'ceo', params: auditParams },
    (params, context) => {
      const caller = chatCallerOf(context);
      const id = managedPersonId(context.services, caller, readId(params));
      const entries = context.services.people.audit(id, readOptionalNumber(params, 'limit'));
      return entries.map((entry) => ({ ...entry, actor: caller.view(entry.actor) }));
    },
  );
}
