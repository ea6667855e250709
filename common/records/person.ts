import { type EachField, jsonObject, type Row, toJson } from '../columns.ts';
import { humanId } from '../ids.ts';
import { asNumber, isPlainObject, type JsonObject } from '../json.ts';
import { personColumns } from './person-columns.ts';
import { type RecordOf, RowForm } from './record-of.ts';

export const personRoles = ['ceo', 'member'] as const;
/** "ceo" leads the company, and whoever doesn't is a member: so rights ask for the one word alone. */
export type PersonRole = (typeof personRoles)[number];

export interface PersonScopes {
  /** Whose agents the person works with. Those that belong to no space are never private. */
  spaces: 'all' | 'allButPrivate' | string[];
  startChats: boolean;
  assignAgents: boolean;
  /** Their PCs get the sign-ins of the company's AI plans. */
  plans: boolean;
}

interface PersonDevice {
  id: string;
  name: string;
  createdAt: number;
  lastSeenAt?: number;
}

/** Who is told of each field, and who changes it, stands in `personFields`. */
export interface Person extends RecordOf<typeof personColumns> {
  owner: boolean;
  role: PersonRole;
  /** When they were last made a CEO or a member. Never of the owner. */
  roleSince?: number;
  scopes: PersonScopes;
  /** Of a CEO: what they were limited to as a member, and are again when they are set back. */
  asMember?: PersonScopes;
  /** The live phones and browsers; never on the owner's record. */
  devices?: PersonDevice[];
  /** A read-only colleague, known from the employer's company. */
  fromEmployer?: true;
}

export interface AuditEntry {
  at: number;
  actor: string;
  action: string;
  details: JsonObject;
}

export const maxSpacesGiven = 50;

/** A member gets the private agents, and the sign-ins of plans, only when somebody says so. */
export function fullScopes(role: PersonRole): PersonScopes {
  return {
    spaces: role === 'ceo' ? 'all' : 'allButPrivate',
    startChats: true,
    assignAgents: true,
    plans: role === 'ceo',
  };
}

/** What somebody is limited to as a member, also while they lead. */
export function memberScopes({ role, scopes, asMember }: Pick<Person, 'role' | 'scopes' | 'asMember'>): PersonScopes {
  return role === 'ceo' ? (asMember ?? fullScopes('member')) : scopes;
}

/** As it was stored or sent. A newer version may know more of them. */
export function personRole(given: unknown): PersonRole {
  return isPersonRole(given) ? given : 'member';
}

export function isPersonRole(given: unknown): given is PersonRole {
  return personRoles.some((role) => role === given);
}

export function normalizePersonScopes(value: unknown): PersonScopes {
  const { spaces, startChats, assignAgents, plans } = isPlainObject(value) ? value : ({} as JsonObject);
  const listed = Array.isArray(spaces) ? spaces.filter((id) => typeof id === 'string' && id.length <= 64) : [];
  return {
    spaces:
      spaces === 'all' || spaces === 'allButPrivate' ? spaces : [...new Set<string>(listed)].slice(0, maxSpacesGiven),
    startChats: startChats !== false,
    assignAgents: assignAgents !== false,
    // Versions before 0.3.55 gave them to everybody, and whoever has them keeps them.
    plans: plans !== false,
  };
}

const personForm = new RowForm(personColumns);

export function personFromRow(row: Row): Person {
  const owner = row.id === humanId;
  return personForm.read(row, { owner, ...rightsFrom(jsonObject<JsonObject>(row.scopes), owner) });
}

export function personRow(person: Person) {
  return { ...personForm.store(person), scopes: toJson(person.owner ? person.scopes : storedRights(person)) };
}

/** What the record has besides its columns. One column holds all of it. */
type Rights = Omit<Person, keyof RecordOf<typeof personColumns> | 'owner' | 'devices' | 'fromEmployer'>;

function rightsFrom(stored: JsonObject | undefined, owner: boolean): EachField<Rights> {
  const role = owner ? 'ceo' : personRole(stored?.role);
  const scopes = normalizePersonScopes(stored);
  // Versions before 0.3.55 gave every new member the private agents too, and asked nobody: only a `private` says it was wished.
  const isUnasked = scopes.spaces === 'all' && role !== 'ceo' && stored?.private !== true;
  return {
    role,
    roleSince: owner ? undefined : asNumber(stored?.since),
    scopes: isUnasked ? { ...scopes, spaces: 'allButPrivate' } : scopes,
    asMember: role === 'ceo' && stored?.asMember ? normalizePersonScopes(stored.asMember) : undefined,
  };
}

function storedRights({ role, roleSince, scopes, asMember, createdAt }: Person): JsonObject {
  const seesPrivate = scopes.spaces === 'all' && { private: true };
  // Only an older app's record of a member doesn't say since when.
  const since = roleSince ?? (role === 'ceo' ? undefined : createdAt);
  return { ...scopes, ...seesPrivate, ...(role !== 'member' && { role }), asMember, since };
}

export function hasJoined(person: Pick<Person, 'owner' | 'joinedAt' | 'status'>): boolean {
  return person.owner || person.joinedAt !== undefined || person.status === 'active';
}

export const maxAuditEntries = 500;
