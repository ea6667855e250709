import {
  dropUndefined,
  intToBool,
  jsonList,
  jsonObject,
  numberOrUndefined,
  type Row,
  textOrUndefined,
} from '../columns.ts';
import type { JsonObject } from '../json.ts';

export interface Avatar {
  kind: 'initials' | 'emoji' | 'image';
  /** The letters, the emoji, or the id of a stored image. */
  value: string;
  /** One of the pages' six avatar colours. */
  color?: number;
}

export interface AgentVoice {
  name?: string;
  speed?: number;
}

export interface Agent {
  id: string;
  name: string;
  role: string;
  mode: string;
  avatar: Avatar;
  spaceId?: string;
  team?: string;
  deviceId?: string;
  template?: string;
  look?: string;
  /** A person or an agent; absent when the agent reports to the owner. */
  managerId?: string;
  skills: string[];
  /** As stored; `validatePolicy` reads it. */
  modelPolicy: JsonObject;
  /** The PCs it is at home on; absent means all of the owner's. */
  homes?: string[];
  status: 'idle' | 'paused';
  voice?: AgentVoice;
  createdBy: string;
  createdAt: number;
  updatedAt: number;
  archivedAt?: number;
  /** On a member's PC: it is the company's, wherever it works. */
  ofCompany?: true;
}

export function agentFromRow(row: Row): Agent {
  const homes = jsonList(row.homes).filter((home): home is string => typeof home === 'string' && home !== '');
  return dropUndefined<Agent>({
    id: String(row.id),
    name: String(row.name),
    role: String(row.role ?? ''),
    mode: String(row.mode),
    avatar: jsonObject<Avatar>(row.avatar) ?? { kind: 'initials', value: '?', color: 0 },
    spaceId: textOrUndefined(row.space_id),
    team: textOrUndefined(row.team),
    deviceId: textOrUndefined(row.device_id),
    template: textOrUndefined(row.template),
    look: textOrUndefined(row.look),
    managerId: textOrUndefined(row.person_manager_id ?? row.manager_id),
    skills: jsonList<string>(row.skills),
    modelPolicy: jsonObject<JsonObject>(row.model_policy) ?? {},
    homes: homes.length > 0 ? homes : undefined,
    status: row.status === 'paused' ? 'paused' : 'idle',
    voice: row.voice ? (jsonObject<AgentVoice>(row.voice) ?? { name: String(row.voice) }) : undefined,
    createdBy: String(row.created_by),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
    archivedAt: numberOrUndefined(row.archived_at),
    ofCompany: intToBool(row.of_company) || undefined,
  });
}

export const homeMax = 1024;
