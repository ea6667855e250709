import { plansLabel } from '../../../../common/devices/crossings.ts';
import type { PersonScopes } from '../../../../common/records/person.ts';
import type { Space } from '../../../../common/records/space.ts';
import { Checkbox } from '../../controls/choices/checkbox.tsx';
import { spaceList } from '../../data/lists.ts';
import { session } from '../../foundation/link/session.ts';
import './person-permissions.css';

const allScopes: PersonScopes = { spaces: 'all', startChats: true, assignAgents: true, plans: true };

interface PermissionsProps {
  ceo: boolean;
  opened: PersonScopes;
  value: PersonScopes;
  onChange(scopes: PersonScopes): void;
}

type Spaces = PersonScopes['spaces'];

export function PersonPermissions({ ceo, opened, value, onChange }: PermissionsProps) {
  const known = spaceList.use().filter(({ archivedAt }) => !archivedAt);
  const { spaces, startChats, assignAgents, plans } = ceo ? allScopes : value;
  const change = (part: Partial<PersonScopes>) => onChange({ ...value, ...part });
  const withAgents = spaces.length > 0;
  const given = opened.spaces.length > 0 ? opened.spaces : 'allButPrivate';
  return (
    <fieldset class="person-permissions" disabled={ceo}>
      <legend>Permissions</legend>
      <Checkbox
        label="Works with your agents"
        checked={withAgents}
        onChange={(on) => change({ spaces: on ? given : [] })}
      />
      <Checkbox
        label="Also your private agents"
        checked={hasPrivate(spaces, known)}
        disabled={!withAgents || !known.some(isPrivate)}
        onChange={(on) => change({ spaces: on ? withPrivate(spaces, known) : withoutPrivate(spaces, known) })}
      />
      <Checkbox label="Starts chats and groups" checked={startChats} onChange={(on) => change({ startChats: on })} />
      <Checkbox label="Gives tasks to agents" checked={assignAgents} onChange={(on) => change({ assignAgents: on })} />
      {session.value?.kind === 'owner' && (
        <Checkbox label={plansLabel} checked={plans} onChange={(on) => change({ plans: on })} />
      )}
    </fieldset>
  );
}

type KnownSpaces = readonly Pick<Space, 'id' | 'kind'>[];

function hasPrivate(spaces: Spaces, known: KnownSpaces): boolean {
  return spaces === 'all' || known.some((space) => isPrivate(space) && spaces.includes(space.id));
}

/** Somebody who is limited to some spaces gets the private ones beside them, and no others. */
export function withPrivate(spaces: Spaces, known: KnownSpaces): Spaces {
  if (!Array.isArray(spaces)) return 'all';
  return known.flatMap((space) => (isPrivate(space) || spaces.includes(space.id) ? space.id : []));
}

export function withoutPrivate(spaces: Spaces, known: KnownSpaces): Spaces {
  if (!Array.isArray(spaces)) return 'allButPrivate';
  return known.flatMap((space) => (!isPrivate(space) && spaces.includes(space.id) ? space.id : []));
}

function isPrivate({ kind }: Pick<Space, 'kind'>): boolean {
  return kind === 'private';
}
