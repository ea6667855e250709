import {
  readId,
  readOptionalEnum,
  readOptionalId,
  readOptionalNumber,
  readOptionalString,
  readString,
} from '../../../common/fields/params.ts';
import { spaceKinds } from '../../../common/records/space.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { spaceInPersonScopes } from '../../sync/visibility/visible-agents.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { is, nullable, takes, takesOnly } from '../schema.ts';

const maxSort = 1_000_000;

const saveParams = takesOnly(
  'Creates a space, or with an id changes it. A color of null removes the color.',
  {
    id: nullable(is.id),
    name: is.text(),
    kind: nullable(is.oneOf(spaceKinds)),
    color: nullable(is.text()),
    sort: nullable(is.integer()),
  },
  ['name'],
);

export function addSpaceMethods(registry: RpcRegistry): void {
  registry.add(
    'spaces.list',
    { agent: 'open', person: 'member', params: takes('Lists the spaces that are not archived.') },
    (_, context) => {
      const person = personCallerOf(context);
      return context.services.org.spaces.list().filter(({ id }) => !person || spaceInPersonScopes(person, id));
    },
  );

  registry.add('spaces.save', { agent: 'team', params: saveParams }, (params, { services }) =>
    services.org.spaces.save({
      id: readOptionalId(params, 'id'),
      name: readString(params, 'name', { max: 80 }),
      kind: readOptionalEnum(params, 'kind', spaceKinds),
      color: params.color === null ? null : readOptionalString(params, 'color', { max: 40 }),
      sort: readOptionalNumber(params, 'sort', { min: -maxSort, max: maxSort }),
    }),
  );

  registry.add(
    'spaces.archive',
    { agent: 'open', params: takes('Archives a space.', { id: is.id }, ['id']) },
    (params, { services }) => {
      services.org.spaces.archive(readId(params));
      return { ok: true };
    },
  );
}
