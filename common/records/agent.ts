import { intToBool, type Row, textOrUndefined } from '../columns.ts';
import { agentColumns } from './agent-columns.ts';
import { type RecordOf, RowForm } from './record-of.ts';

export interface Avatar {
  kind: 'initials' | 'emoji' | 'image';
  /** The letters, the emoji, or the id of a stored image. */
  value: string;
  /** One of the pages' six avatar colours. */
  color?: number;
}

/** How an agent speaks with a live voice. The free voice reads all agents alike: `ReadingAloud` gets their words alone. */
export interface AgentVoice {
  name?: string;
  /** `voiceTraits` says which voices heed it. */
  speed?: number;
}

export interface Agent extends RecordOf<typeof agentColumns> {
  /** A person or an agent; absent when the agent reports to the owner. */
  managerId?: string;
  /** On a member's PC: it is the company's, wherever it works. */
  ofCompany?: true;
}

/** Between an agent and its row, but for who it reports to. */
export const agentForm = new RowForm(agentColumns);

export function agentFromRow(row: Row): Agent {
  return agentForm.read(row, {
    managerId: textOrUndefined(row.person_manager_id ?? row.manager_id),
    ofCompany: intToBool(row.of_company) || undefined,
  });
}

export const homeMax = 1024;
