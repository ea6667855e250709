import { jsonObject, orNull } from '../columns.ts';
import { asNumber, asText, type JsonObject } from '../json.ts';
import { unturned } from '../text/unturned.ts';
import { maxAgentName, maxAgentRole, maxPersonName } from '../written-limits.ts';
import { type Cell, cell } from './cells.ts';
import { personRole } from './person.ts';
import { type PersonFieldWith, personTexts } from './person-columns.ts';
import { type RecordOf, RowForm } from './record-of.ts';

/** A fact out of a record: what the first of these columns says that is filled. */
export interface Said {
  columns: readonly string[];
  means?: (stored: unknown) => unknown;
}

interface UserFact {
  kept: Cell<unknown>;
  people: Said;
  agents: Said;
  /** Whoever may not know an agent doesn't get this of it. */
  private: boolean;
}

type Status = 'active' | 'archived' | 'removed';

const unsaid: Said = { columns: [] };
const name = cell<string>((told) => unturned(asText(told)), unturned);
const title = cell((told) => asText(told) || undefined, orNull<string>);
const role = cell(personRole, (known) => known);
const time = cell(asNumber, orNull<number>);
const status = cell<Status>(
  (told) => (told === 'archived' || told === 'removed' ? told : 'active'),
  (known) => known,
);

/**
 * What a PC knows of a user even without that user's own record. The numbers lists are read, stored, compared and marked as
 * changed by this table alone.
 */
export const userFacts = {
  name: { kept: name, people: { columns: ['name'] }, agents: { columns: ['name'] }, private: true },
  role: {
    kept: role,
    people: { columns: ['scopes'], means: (scopes) => jsonObject<JsonObject>(scopes)?.role },
    agents: unsaid,
    private: false,
  },
  title: { kept: title, people: { columns: ['title'] }, agents: { columns: ['role'] }, private: true },
  status: {
    kept: status,
    people: { columns: ['status'], means: (stored) => (stored === 'revoked' ? 'removed' : 'active') },
    agents: { columns: ['archived_at'], means: (at) => (at === undefined ? 'active' : 'archived') },
    private: false,
  },
  /** Always said of people, for without it their PC may be a member's: 0 when they have had no other role. */
  roleSince: {
    kept: time,
    people: { columns: ['scopes'], means: (scopes) => asNumber(jsonObject<JsonObject>(scopes)?.since) ?? 0 },
    agents: unsaid,
    private: false,
  },
} as const satisfies Readonly<Record<string, UserFact>> & Record<PersonFieldWith<{ onMembersPcs: true }>, UserFact>;

export type UserFacts = RecordOf<typeof userFacts>;

const form = new RowForm(userFacts);
const facts = Object.entries<UserFact>(userFacts);
const maxChars = Math.max(maxPersonName, maxAgentName, maxAgentRole, ...personTexts.map(({ upTo }) => upTo));

/** As another PC tells them, which may say anything. */
export function toldFacts(told: JsonObject): UserFacts {
  const short = facts.map(([fact]) => [
    fact,
    typeof told[fact] === 'string' ? told[fact].slice(0, maxChars) : told[fact],
  ]);
  return form.read(Object.fromEntries(short), {});
}

export function recordedFacts(table: 'people' | 'agents', row: JsonObject): UserFacts {
  return form.read(Object.fromEntries(facts.map(([fact, said]) => [fact, saidIn(row, said[table])])), {});
}

export function saidIn(row: JsonObject, { columns, means = (stored) => stored }: Said): unknown {
  return means(columns.map((column) => row[column] ?? undefined).find((stored) => stored !== undefined));
}

/** An agent, as those are told of it who may not know it. */
export function withoutPrivateFacts<User extends UserFacts>(user: User): User {
  const none = facts.flatMap(([fact, { private: isPrivate, kept }]) => (isPrivate ? [[fact, kept(undefined)]] : []));
  return { ...user, ...Object.fromEntries(none) };
}
