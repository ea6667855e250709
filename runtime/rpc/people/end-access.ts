import { readId } from '../../../common/fields/params.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, takes } from '../schema.ts';
import { managedPersonId, personAnswer } from './managed-person.ts';

const who = { agent: 'setup', secure: true, person: 'ceo' } as const;

const revokeParams = takes("Ends a person's access and hands back their chats, tasks and reports.", { id: is.id }, [
  'id',
]);
const removeParams = takes('Deletes a person who never joined.', { id: is.id }, ['id']);
const deviceParams = takes("Ends the access of one of a person's devices.", { id: is.id, deviceId: is.id }, [
  'id',
  'deviceId',
]);

export function addEndAccessMethods(registry: RpcRegistry): void {
  registry.add('people.revoke', { ...who, params: revokeParams }, (params, context) => {
    const caller = chatCallerOf(context);
    const id = managedPersonId(context.services, caller, readId(params));
    return personAnswer(caller, context.services.people.revoke(id, caller.id));
  });

  registry.add('people.remove', { ...who, params: removeParams }, (params, context) => {
    context.services.people.remove(managedPersonId(context.services, chatCallerOf(context), readId(params)));
    return { ok: true };
  });

  registry.add('people.removeDevice', { ...who, params: deviceParams }, (params, context) => {
    const caller = chatCallerOf(context);
    const id = managedPersonId(context.services, caller, readId(params));
    return personAnswer(caller, context.services.people.removeDevice(id, readId(params, 'deviceId'), caller.id));
  });
}
