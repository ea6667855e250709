import { jsonList, jsonObject, toJson } from '../columns.ts';
import type { JsonObject } from '../json.ts';
import type { Agent, AgentVoice, Avatar } from './agent.ts';
import { called, cell, list, maybeNumber, maybeText, number, object, text, textOrEmpty } from './cells.ts';
import { read, type SharedColumn, single, type Told, whole, wholeRead } from './shared-column.ts';

const status = cell<'idle' | 'paused'>(
  (stored) => (stored === 'paused' ? 'paused' : 'idle'),
  (word) => word,
);
/** Earlier versions stored the voice's name alone. */
const voice = cell(
  (stored) => (stored ? (jsonObject<AgentVoice>(stored) ?? { name: String(stored) }) : undefined),
  (chosen) => (chosen ? toJson(chosen) : null),
);
const homes = cell(
  (stored): string[] | undefined => {
    const pcs = jsonList(stored).filter((home): home is string => typeof home === 'string' && home !== '');
    return pcs.length > 0 ? pcs : undefined;
  },
  (pcs) => toJson(pcs ?? []),
);

/** All of it goes to the PC on which the agent runs. */
export const agentColumns = {
  id: { kept: text, ...wholeRead },
  name: { kept: called, ...read },
  role: { kept: textOrEmpty, ...read },
  avatar: { kept: object<Avatar>({ kind: 'initials', value: '?', color: 0 }), ...read },
  look: { kept: maybeText, with: 'avatar' },
  space_id: { kept: maybeText, ...single },
  // Who it reports to: an agent has a row to refer to, a person doesn't.
  manager_id: read,
  person_manager_id: { with: 'manager_id', member: 'read' },
  team: { kept: maybeText, ...read },
  mode: { kept: text, ...read },
  skills: { kept: list<string>(), ...single },
  /** As stored; `validatePolicy` reads it. */
  model_policy: { kept: object<JsonObject>({}), ...single },
  // Nothing reads these two.
  permissions: single,
  budget: single,
  /** The PC on which it works: whoever writes it moves the agent. */
  device_id: { kept: maybeText, ...read },
  /** The PCs it is at home on; absent means all of the owner's. */
  homes: { kept: homes, with: 'device_id' },
  status: { kept: status, member: 'read', values: ['paused'] },
  template: { kept: maybeText, ...whole },
  created_by: { kept: text, ...wholeRead },
  created_at: { kept: number, ...wholeRead },
  updated_at: { kept: number, ...wholeRead },
  archived_at: { kept: maybeNumber, ...read },
  former_reports: { with: 'archived_at' },
  based_on: whole,
  voice: { kept: voice, ...single },
  variant: single,
} as const satisfies Readonly<Record<string, SharedColumn>>;

export interface AgentField {
  /** What a colleague gets of it who is a CEO, or a member. `agentForColleague` makes the forms. */
  ceo: Told;
  member: Told;
  /**
   * Which agents read it in `agents.list`: whoever may see the agent, the agent alone, or turns for the owner. "introduced": as
   * "all", and it stands beside the agent's name where others are introduced to it: in calls, and to whoever gives out work.
   */
  agents: 'all' | 'introduced' | 'itself' | 'owner' | 'none';
  /** Which people change it where the agent works for the owner personally. Of any other, a CEO changes all that people change. */
  changedBy: 'each CEO' | 'the owner' | 'nobody';
  /** The tool `agents.update` changes it. With `ot`, agents change what people do, as far as they may. */
  inTool: boolean;
}

export type Bound = { upTo: number } | { oneOf: readonly string[] } | 'yes or no';
type BoundOf<Value> = undefined extends Value
  ? [Value] extends [true | undefined]
    ? 'yes or no'
    : string extends Value
      ? { upTo: number }
      : { oneOf: readonly Extract<Value, string>[] }
  : never;

const toColleagues = { ceo: 'all', member: 'all' } as const;
const toCeo = { ceo: 'all', member: 'none' } as const;
const inForm = { ceo: 'form', member: 'form' } as const;
const fixed = { agents: 'none', changedBy: 'nobody', inTool: false } as const;

/**
 * Who is told of each field, and who changes it. A member learns who the agent is, not how it is set up. Of a text, a choice or
 * a yes that may be absent, `plain` gives the bound: its check and what agents write and read of it then follow by themselves.
 */
export const agentFields = {
  id: { ...toColleagues, agents: 'all', changedBy: 'nobody', inTool: false },
  name: { ...toColleagues, agents: 'all', changedBy: 'each CEO', inTool: true },
  role: { ...toColleagues, agents: 'introduced', changedBy: 'each CEO', inTool: true },
  // How it looks and sounds matters to an agent only of itself.
  avatar: { ...toColleagues, agents: 'itself', changedBy: 'each CEO', inTool: true },
  /** No part of the record: `others-text.ts` has what others read of them. */
  instructions: { ceo: 'form', member: 'none', agents: 'none', changedBy: 'the owner', inTool: true },
  mode: { ...toColleagues, agents: 'all', changedBy: 'the owner', inTool: true },
  skills: { ceo: 'all', member: 'form', agents: 'none', changedBy: 'the owner', inTool: true },
  modelPolicy: { ceo: 'all', member: 'form', agents: 'owner', changedBy: 'each CEO', inTool: true },
  managerId: { ...inForm, agents: 'all', changedBy: 'the owner', inTool: true },
  spaceId: { ...toColleagues, agents: 'all', changedBy: 'the owner', inTool: true },
  team: { ...toColleagues, agents: 'all', changedBy: 'each CEO', inTool: true, plain: { upTo: 80 } },
  deviceId: { ...toCeo, agents: 'owner', changedBy: 'the owner', inTool: true },
  voice: { ...toCeo, agents: 'itself', changedBy: 'each CEO', inTool: true },
  look: { ...toCeo, agents: 'itself', changedBy: 'each CEO', inTool: true, plain: { upTo: 240 } },
  // The tool pauses nobody.
  status: { ...toColleagues, agents: 'all', changedBy: 'each CEO', inTool: false },
  homes: { ...toCeo, agents: 'none', changedBy: 'nobody', inTool: true },
  template: { ...toCeo, ...fixed },
  createdBy: { ...inForm, ...fixed },
  createdAt: { ...toColleagues, ...fixed },
  updatedAt: { ...toColleagues, ...fixed },
  archivedAt: { ...toColleagues, ...fixed },
  ofCompany: { ...toCeo, ...fixed },
} as const satisfies { [Name in keyof Required<Agent>]: AgentField & { plain?: BoundOf<Agent[Name]> } } & {
  instructions: AgentField;
};

type AgentFields = typeof agentFields;

/** The fields of which that is said. */
export type AgentFieldWith<Says> = {
  [Name in keyof AgentFields]: AgentFields[Name] extends Says ? Name : never;
}[keyof AgentFields];

export function agentFieldsWith<Of extends keyof AgentField, const Word extends AgentField[Of]>(
  of: Of,
  ...words: Word[]
): AgentFieldWith<Record<Of, Word>>[] {
  const said = Object.entries<AgentField>(agentFields).filter(([, field]) => words.some((word) => word === field[of]));
  return said.map(([name]) => name as AgentFieldWith<Record<Of, Word>>);
}

export type PlainField = AgentFieldWith<{ plain: Bound }>;
