import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { managedPersonId } from './managed-person.ts';

export const listPersonAudit: Handler<'people.audit'> = (params, context) => {
  const caller = chatCallerOf(context);
  const id = managedPersonId(context.services, caller, params.id);
  const entries = context.services.people.audit(id, params.limit);
  return entries.map((entry) => ({ ...entry, actor: caller.view(entry.actor) }));
};
