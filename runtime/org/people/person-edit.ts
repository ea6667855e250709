import { OstrelError } from '../../../common/errors.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { initialsAvatar } from '../../../common/org/avatars.ts';
import {
  fullScopes,
  maxSpacesGiven,
  memberScopes,
  normalizePersonScopes,
  type Person,
  type PersonRole,
  type PersonScopes,
  personRole,
} from '../../../common/records/person.ts';
import { type PersonText, personTexts } from '../../../common/records/person-columns.ts';
import type { Services } from '../../services.ts';
import { readAvatar } from '../fields/avatar-checks.ts';
import { checkBoundedText, checkName, rejectField } from '../fields/field-checks.ts';
import { checkReportsTo } from '../reporting-lines.ts';

export interface PersonInput extends Partial<Omit<ParamsOf<'people.save'>, 'avatar' | 'role'>> {
  avatar?: unknown;
  role?: string;
}

/** Invited, and without a device yet. */
export function newPerson(id: string, name: string, at: number, role: PersonRole = 'member'): Person {
  return {
    id,
    name,
    title: '',
    avatar: initialsAvatar(id, name),
    status: 'invited',
    owner: false,
    role,
    scopes: fullScopes(role),
    createdAt: at,
    updatedAt: at,
  };
}

/** The edited record, checked but not stored. Of the owner only the texts and the avatar can be changed. */
export function applyPersonEdit(services: Services, person: Person, input: PersonInput): Person {
  const { id: _, name: newName, avatar, managerId, scopes, role, ...others }: Omit<PersonInput, PersonText> = input;
  others satisfies NothingElse;
  if (person.status === 'revoked' && scopes !== undefined) {
    throw new OstrelError('conflict', 'Invite this person again first.');
  }
  const next = { ...person, updatedAt: services.clock.now() };
  const name = newName === undefined ? person.name : checkName(newName);
  if (!person.owner) {
    next.name = name || rejectField('Enter a name.', 'name');
    if (name !== person.name && person.avatar.kind === 'initials') next.avatar = initialsAvatar(person.id, name);
  }
  for (const { name, upTo } of personTexts) {
    if (input[name] !== undefined) next[name] = checkBoundedText(input[name], name, upTo).trim();
  }
  if (avatar !== undefined) next.avatar = readAvatar(avatar);
  if (!person.owner) {
    const limits = memberScopes(person);
    next.scopes = scopes === undefined ? limits : changedScopes(services, limits, scopes);
    if (role !== undefined) next.role = personRole(role);
    next.asMember = next.role === 'ceo' ? limits : undefined;
    if (next.role === 'ceo') next.scopes = fullScopes('ceo');
    if (next.role !== person.role) next.roleSince = Math.max(next.updatedAt, latestOf(services, person) + 1);
    if (next.role === 'ceo' && person.role !== 'ceo') next.managerId = undefined;
  }
  if (managerId !== undefined) {
    next.managerId = managerId === null ? undefined : checkReportsTo(services, person.id, managerId);
  }
  return next;
}

/**
 * When they had their former role, and joined with their devices: the next one is later, whatever the clocks showed. A PC that
 * joined later would be one of the company.
 */
function latestOf({ numbers }: Services, { id, roleSince = 0 }: Person): number {
  const user = numbers.userOf(id)?.n;
  const theirs = numbers.devices({ withRemoved: true }).filter((device) => device.user === user);
  return Math.max(roleSince, ...theirs.map(({ addedAt }) => addedAt));
}

/** A space that has gone since they got it is in nobody's way. */
function changedScopes({ agents }: Services, limits: PersonScopes, change: Partial<PersonScopes>): PersonScopes {
  if (Array.isArray(change.spaces) && new Set(change.spaces).size > maxSpacesGiven)
    rejectField(`A person is given up to ${maxSpacesGiven} spaces one by one, or all of them.`, 'scopes.spaces');
  const scopes = normalizePersonScopes({ ...limits, ...change });
  const known = new Set([limits.spaces, agents.spaces.list().map(({ id }) => id)].flat());
  const spaceId = Array.isArray(scopes.spaces) ? scopes.spaces.find((id) => !known.has(id)) : undefined;
  if (spaceId === undefined) return scopes;
  throw new OstrelError('not_found', 'This space no longer exists.', { details: { spaceId } });
}
