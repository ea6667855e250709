import type { PersonScopes } from '../../../../common/records/person.ts';
import type { Space } from '../../../../common/records/space.ts';

type Spaces = PersonScopes['spaces'];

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
