import { OstrelError } from '../../../common/errors.ts';
import {
  type Params,
  readOptionalEnum,
  readOptionalObject,
  readOptionalString,
} from '../../../common/fields/params.ts';
import { type PersonInput, titleMax } from '../../org/people/person-edit.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { managedPersonId, personAnswer } from './managed-person.ts';

const roles = ['member', 'ceo'] as const;

const saveParams = takesOnly('Invites a person, or with an id changes one. A managerId of null removes the manager.', {
  id: nullable(is.text()),
  name: nullable(is.text()),
  title: nullable(is.text()),
  avatar: nullable(is.object()),
  managerId: nullable(is.text()),
  scopes: nullable(is.object()),
  role: nullable(is.oneOf(roles)),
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
