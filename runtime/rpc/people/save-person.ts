import { OstrelError } from '../../../common/errors.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { managedPersonId, personAnswer } from './managed-person.ts';

export const savePerson: Handler<'people.save'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const input = { ...params };
  if (caller.person && input.role) {
    throw new OstrelError('forbidden', 'The owner of the organisation gives and takes the CEO role.');
  }
  input.id &&= managedPersonId(services, caller, input.id);
  input.managerId &&= caller.real(input.managerId);
  return personAnswer(caller, services.people.save(input, caller.id));
};
