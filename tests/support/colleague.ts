import type { PersonScope } from '../../common/rpc.ts';
import type { PersonInput } from '../../runtime/org/people/person-edit.ts';
import type { Services } from '../../runtime/server/services.ts';

/** A person who has joined from a browser: their id, their token, and the scope their calls come with. */
export function addColleague(
  { people }: Services,
  input: PersonInput,
): { id: string; token: string; scope: PersonScope } {
  const { id } = people.save(input);
  const { token, deviceId } = people.tokens.issue(id, 'Browser');
  people.joinedWith(id, { id: deviceId, name: 'Browser' });
  return { id, token, scope: people.authenticate(token)! };
}
