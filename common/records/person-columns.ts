import type { Avatar } from './agent.ts';
import { called, cell, maybeNumber, maybeText, number, object, text, textOrEmpty } from './cells.ts';
import type { Person } from './person.ts';
import { type SharedColumn, single, type Told, whole } from './shared-column.ts';

/** A word that isn't known gives no access. */
const status = cell<'invited' | 'active' | 'revoked'>(
  (stored) => (stored === 'invited' || stored === 'active' ? stored : 'revoked'),
  (word) => word,
);

export const personColumns = {
  id: { kept: text, ...whole },
  name: { kept: called, ...single },
  title: { kept: textOrEmpty, ...single },
  avatar: { kept: object<Avatar>({ kind: 'initials', value: '' }), ...single },
  manager_id: { kept: maybeText, ...single },
  /** The role, too, and all that goes with it: `rightsFrom` reads it. */
  scopes: {
    fields: {
      role: single,
      since: { with: 'role' },
      asMember: { with: 'role' },
      spaces: single,
      private: { with: 'spaces' },
      startChats: single,
      assignAgents: single,
      plans: single,
    },
  },
  status: { kept: status, ...single },
  created_at: { kept: number, ...whole },
  updated_at: { kept: number, ...whole },
  joined_at: { kept: maybeNumber, with: 'status' },
  revoked_at: { kept: maybeNumber, with: 'status' },
} as const satisfies Readonly<Record<string, SharedColumn>>;

interface PersonField {
  /** What they get of it themselves, and a colleague who is a CEO. `personForColleague` makes the forms. */
  whole: Told;
  /** What all other colleagues get. */
  others: Told;
  /** What agents read of it in `people.list`, which makes the forms. */
  agents: Told;
  /** By `people.save`, or by the app alone. */
  changedBy: 'people' | 'app';
  /** The PCs of members know it, too, which have no record of their colleagues: `userFacts` says how. */
  onMembersPcs: boolean;
  /**
   * A text that people write, of up to so many characters: `people.save` and `remote.decide` take it by this alone. Kept as
   * `maybeFilled`, it needs no value where people are made.
   */
  upTo?: number;
}

const toAll = { whole: 'all', others: 'all' } as const;
const inForm = { whole: 'form', others: 'form' } as const;
const notToOthers = { whole: 'all', others: 'none' } as const;
const byApp = { agents: 'none', changedBy: 'app', onMembersPcs: false } as const;

/** Who is told of each field of a colleague, and who changes it. Agents read them in this order. */
export const personFields = {
  id: { ...inForm, agents: 'all', changedBy: 'app', onMembersPcs: false },
  name: { ...toAll, agents: 'form', changedBy: 'people', onMembersPcs: true },
  role: { ...toAll, agents: 'form', changedBy: 'people', onMembersPcs: true },
  title: { ...toAll, agents: 'all', changedBy: 'people', onMembersPcs: true, upTo: 80 },
  managerId: { ...inForm, agents: 'form', changedBy: 'people', onMembersPcs: false },
  status: { ...toAll, agents: 'form', changedBy: 'app', onMembersPcs: true },
  avatar: { ...toAll, agents: 'none', changedBy: 'people', onMembersPcs: false },
  scopes: { whole: 'all', others: 'form', agents: 'none', changedBy: 'people', onMembersPcs: false },
  asMember: { ...notToOthers, ...byApp },
  devices: { ...notToOthers, ...byApp },
  owner: { ...toAll, ...byApp },
  roleSince: { ...toAll, ...byApp, onMembersPcs: true },
  createdAt: { ...toAll, ...byApp },
  updatedAt: { ...toAll, ...byApp },
  joinedAt: { ...toAll, ...byApp },
  revokedAt: { ...toAll, ...byApp },
  fromEmployer: { ...toAll, ...byApp },
} as const satisfies Record<keyof Person, PersonField>;

type PersonFields = typeof personFields;

/** The fields of which that is said. */
export type PersonFieldWith<Says extends Partial<PersonField>> = {
  [Name in keyof PersonFields]: PersonFields[Name] extends Says ? Name : never;
}[keyof PersonFields];

export type PersonText = PersonFieldWith<{ upTo: number }>;

export const personTexts = Object.entries<PersonField>(personFields).flatMap(([name, { upTo }]) =>
  upTo ? { name: name as PersonText, upTo } : [],
);
