import type { ColleagueScope } from '../../common/rpc.ts';
import { systemClock } from '../../common/time/clock.ts';
import type { PersonInput } from '../../runtime/org/people/person-edit.ts';
import type { Services } from '../../runtime/services.ts';
import { ColleagueTokens } from '../../runtime/storage/devices/colleague-tokens.ts';
import type { RuntimeProcess } from './runtime-process.ts';

/** A person who has joined from a browser: their id, their token, and the scope their calls come with over HTTPS. */
export function addColleague(
  { people }: Services,
  input: PersonInput,
): { id: string; token: string; scope: ColleagueScope } {
  const { id } = people.save(input);
  const { token, deviceId } = people.tokens.issue(id, 'Browser');
  people.joinedWith(id, { id: deviceId, name: 'Browser' });
  return { id, token, scope: { ...people.authenticate(token)!, secure: true } };
}

/** What pairing would give a person of a running runtime: a browser and its token. */
export function colleagueToken(runtime: RuntimeProcess, personId: string): string {
  return runtime.withData((db) => new ColleagueTokens(db, systemClock).issue(personId, 'Browser').token);
}
