import type { PersonScopes } from '../../../../common/records/person.ts';
import type { Space } from '../../../../common/records/space.ts';
import { Checkbox } from '../../controls/choices/checkbox.tsx';
import { spaceList } from '../../data/lists.ts';
import './person-permissions.css';

const allScopes: PersonScopes = { spaces: 'all', startChats: true, assignAgents: true };

interface PermissionsProps {
  ceo: boolean;
  opened: PersonScopes;
  value: PersonScopes;
  onChange(scopes: PersonScopes): void;
}

type Spaces = PersonScopes['spaces'];

export function PersonPermissions({ ceo, opened, value, onChange }: PermissionsProps) {
  const known = spaceList.use();
  const { spaces, startChats, assignAgents } = ceo ? allScopes : value;
  const change = (part: Partial<PersonScopes>) => onChange({ ...value, ...part });
  const privateSpaces = known.filter(({ kind }) => kind === 'private');
  const withAgents = spaces === 'all' || spaces.length > 0;
  return (
    <fieldset class="person-permissions" disabled={ceo}>
      <legend>Permissions</legend>
      <Checkbox
        label="Works with your agents"
        checked={withAgents}
        onChange={(on) => change({ spaces: on ? 'all' : [] })}
      />
      <Checkbox
        label="Also your private agents"
        checked={spaces === 'all' || privateSpaces.some(({ id }) => spaces.includes(id))}
        disabled={!withAgents || privateSpaces.length === 0}
        onChange={(on) => change({ spaces: on ? 'all' : spacesWithoutPrivate(opened.spaces, known) })}
      />
      <Checkbox label="Starts chats and groups" checked={startChats} onChange={(on) => change({ startChats: on })} />
      <Checkbox label="Gives tasks to agents" checked={assignAgents} onChange={(on) => change({ assignAgents: on })} />
    </fieldset>
  );
}

/**
 * What is left when the private spaces are taken away. Somebody who was limited to some spaces when the form was
 * `opened` gets those back, and not all the others with them.
 */
export function spacesWithoutPrivate(
  opened: Spaces,
  spaces: readonly Pick<Space, 'id' | 'kind' | 'archivedAt'>[],
): string[] {
  const shared = spaces.filter(({ kind, archivedAt }) => kind !== 'private' && !archivedAt).map(({ id }) => id);
  return opened === 'all' || opened.length === 0 ? shared : opened.filter((id) => shared.includes(id));
}
