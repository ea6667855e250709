import { OstrelError } from '../../../common/errors.ts';
import { type PersonInput, titleMax } from '../../org/people/person-edit.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { type Params, readOptionalEnum, readOptionalObject, readOptionalString } from '../params.ts';
import { is, orNull, takesOnly } from '../schema.ts';
import { managedPersonId, personAnswer } from './managed-person.ts';

const roles = ['member', 'ceo'] as const;

const saveParams = takesOnly('Invites a person, or with an id changes one. A managerId of null removes the manager.', {
  id: orNull(is.text()),
  name: orNull(is.text()),
  title: orNull(is.text()),
  avatar: orNull(is.object()),
  managerId: orNull(is.text()),
  scopes: orNull(is.object()),
  role: orNull(is.oneOf(roles)),
});

export function addSavePerson(registry: RpcRegistry): void {
  registry.add(
    'people.save',
    { agent: 'setup', secure: true, person: 'ceo', params: saveParams },
    (params, context) => {
      const { services } = context;
      const caller = chatCallerOf(context);
      const input = readPersonSave(params);
      if (caller.person && input.role) {
        throw new OstrelError('forbidden', 'The owner of the organisation gives and takes the CEO role.');
      }
      input.id &&= managedPersonId(services, caller, input.id);
      input.managerId &&= caller.real(input.managerId);
      return personAnswer(caller, services.people.save(input, caller.id));
    },
  );
}

function readPersonSave(params: Params): PersonInput {
  return {
    id: readOptionalString(params, 'id', { max: 64 }),
    name: readOptionalString(params, 'name', { max: 80 }),
    title: readOptionalString(params, 'title', { max: titleMax, allowEmpty: true }),
    avatar: readOptionalObject(params, 'avatar'),
    managerId: params.managerId === null ? null : readOptionalString(params, 'managerId', { max: 128 }),
    scopes: readOptionalObject(params, 'scopes'),
    role: readOptionalEnum(params, 'role', roles),
  };
}
