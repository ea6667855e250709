import { jsonList, jsonObject, toJson } from '../columns.ts';
import type { JsonObject } from '../json.ts';
import type { AgentVoice, Avatar } from './agent.ts';
import { called, cell, list, maybeNumber, maybeText, number, object, text } from './cells.ts';
import { read, type SharedColumn, single, whole, wholeRead } from './shared-column.ts';

const role = cell(
  (stored) => String(stored ?? ''),
  (word) => word,
);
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
  role: { kept: role, ...read },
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
