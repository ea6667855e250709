import { dropUndefined, type EachField, jsonObject, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';
import { humanId } from '../ids.ts';
import { asNumber, isPlainObject, type JsonObject } from '../json.ts';
import { unturned } from '../text/unturned.ts';
import type { Avatar } from './agent.ts';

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

export interface Person {
  id: string;
  name: string;
  title: string;
  avatar: Avatar;
  status: 'invited' | 'active' | 'revoked';
  owner: boolean;
  role: PersonRole;
  /** When they were last made a CEO or a member. Never of the owner. */
  roleSince?: number;
  scopes: PersonScopes;
  /** Of a CEO: what they were limited to as a member, and are again when they are set back. */
  asMember?: PersonScopes;
  managerId?: string;
  createdAt: number;
  updatedAt: number;
  joinedAt?: number;
  revokedAt?: number;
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
    spaces: spaces === 'all' || spaces === 'allButPrivate' ? spaces : [...new Set<string>(listed)].slice(0, 50),
    startChats: startChats !== false,
    assignAgents: assignAgents !== false,
    // Versions before 0.3.55 gave them to everybody, and whoever has them keeps them.
    plans: plans !== false,
  };
}

/** Versions before 0.3.55 gave every new member the private agents too, and asked nobody: only a `private` says it was wished. */
function storedScopes(stored: JsonObject | undefined, role: PersonRole): PersonScopes {
  const scopes = normalizePersonScopes(stored);
  const isUnasked = scopes.spaces === 'all' && role !== 'ceo' && stored?.private !== true;
  return isUnasked ? { ...scopes, spaces: 'allButPrivate' } : scopes;
}

export function personFromRow(row: Row): Person {
  const owner = row.id === humanId;
  const scopes = jsonObject<JsonObject>(row.scopes);
  const role = owner ? 'ceo' : personRole(scopes?.role);
  return dropUndefined<Person>({
    id: String(row.id),
    name: unturned(row.name),
    title: String(row.title ?? ''),
    avatar: jsonObject<Avatar>(row.avatar) ?? { kind: 'initials', value: '' },
    status: row.status === 'invited' || row.status === 'active' ? row.status : 'revoked',
    owner,
    role,
    roleSince: owner ? undefined : asNumber(scopes?.since),
    scopes: storedScopes(scopes, role),
    asMember: role === 'ceo' && scopes?.asMember ? normalizePersonScopes(scopes.asMember) : undefined,
    managerId: textOrUndefined(row.manager_id),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
    joinedAt: numberOrUndefined(row.joined_at),
    revokedAt: numberOrUndefined(row.revoked_at),
  } satisfies EachField<Omit<Person, 'devices' | 'fromEmployer'>>);
}

export function hasJoined(person: Pick<Person, 'owner' | 'joinedAt' | 'status'>): boolean {
  return person.owner || person.joinedAt !== undefined || person.status === 'active';
}

export const maxAuditEntries = 500;

export const personTitleMax = 80;
