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

export const revokePerson: Handler<'people.revoke'> = (params, context) => {
  const caller = chatCallerOf(context);
  const id = managedPersonId(context.services, caller, params.id);
  return personAnswer(caller, context.services.people.revoke(id, caller.id));
};

export const removePerson: Handler<'people.remove'> = (params, context) => {
  context.services.people.remove(managedPersonId(context.services, chatCallerOf(context), params.id));
  return { ok: true };
};

export const removePersonDevice: Handler<'people.removeDevice'> = (params, context) => {
  const { services, extras } = context;
  const { deviceId } = params;
  const caller = chatCallerOf(context);
  const id = managedPersonId(services, caller, params.id);
  const { publicKey } = services.pcs.store.get(deviceId) ?? {};
  const person = services.people.removeDevice(id, deviceId, caller.id);
  // One with a key of its own would still link with the company's other PCs.
  if (publicKey) extras.network.island.remove(publicKey);
  return personAnswer(caller, person);
};
