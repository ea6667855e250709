import type { Field } from '../fields/field.ts';
import { is } from '../fields/is.ts';
import { type AuditEntry, maxAuditEntries, type Person, personRoles } from '../records/person.ts';
import { type PersonFieldWith, type PersonText, personTexts } from '../records/person-columns.ts';
import type { Pile } from '../records/pile.ts';
import { maxPersonName } from '../written-limits.ts';
import { also } from './devices.ts';
import { method, reading, skip } from './method.ts';

/** Who talks with whom, never what was said. */
export interface PersonChatRow {
  id: string;
  title: string;
  /** Those who left too. */
  members: string[];
  withOwner: boolean;
  /** A one-to-one chat, which nobody else can join. */
  direct?: true;
  left?: true;
}

/** The texts that people write of somebody. */
export const personTextFields = Object.fromEntries(
  personTexts.map(({ name, upTo }) => [name, is.text(upTo, { allowEmpty: true }).maybe()]),
) as Record<PersonText, Field<string | undefined>>;

export const peopleMethods = {
  'people.list': reading<Person[]>().takes('Lists the people of the organisation, the owner first.'),
  'people.save': method<Person>().takesOnly(
    'Invites a person, or with an id changes one: what is left out stays, also of the scopes. A managerId of null removes the manager.',
    {
      id: is.text(64).maybe(),
      name: is.text(maxPersonName).maybe(),
      ...personTextFields,
      avatar: is.object<NonNullable<Person['avatar']>>().maybe(),
      managerId: is.text(128).orNull(),
      scopes: is.object<Partial<Person['scopes']>>().maybe(),
      role: is.oneOf(personRoles).maybe(),
    } satisfies Record<'id' | PersonFieldWith<{ changedBy: 'people' }>, unknown>,
  ),
  'people.revoke': method<Person>().takes(
    "Ends a person's access and hands back their chats, tasks and reports. With it go the devices in `also`.",
    { id: is.id, also },
  ),
  'people.remove': method().takes('Deletes a person who never joined.', { id: is.id }),
  'people.removeDevice': method<Person>().takes("Ends the access of one of a person's devices.", {
    id: is.id,
    deviceId: is.id,
  }),
  'people.piles': reading<Pile[]>().takes(
    'Lists what colleagues have brought all at once, and what waits for the owner to take it in or to leave it.',
  ),
  'people.settlePile': method().takesOnly(
    'Takes in all that waits from a colleague, or leaves it with them for good.',
    {
      id: is.id,
      take: is.boolean,
    },
  ),
  'people.audit': method<AuditEntry[]>().takes(
    'Lists what was changed about a person on this PC and by whom, the newest first.',
    {
      id: is.id,
      limit: is.integer(1, maxAuditEntries).bounded().maybe(),
      skip,
    },
  ),
  'people.chats': method<PersonChatRow[]>().takes("Lists a person's chats with their members, without any message.", {
    id: is.id,
  }),
};
