import { normalize } from 'node:path';
import type { JsonObject } from '../../common/json.ts';

/** The security switches that a remote method can depend on. */
type Capability =
  'read' | 'write' | 'commands' | 'web' | 'computer' | 'phone' | 'message' | 'publish' | 'accounts' | 'setup' | 'team';

/** "person" is never an agent's or a script's; "person-secure" only in Trust AI mode. */
type PlainNeed = 'open' | 'person' | 'person-secure' | Capability;

type NeedOfCall = PlainNeed | { capability: Capability; path?: string };

/** What a call by an agent, or by a script (no `agentId`), must pass before its handler runs. */
export type AgentNeed = PlainNeed | ((params: JsonObject, agentId: string | undefined) => NeedOfCall);

/** An agent acts as itself there. A call that names none would act as the person, so it is refused. */
export const openToAgents: AgentNeed = (_, agentId) => (agentId === undefined ? 'person' : 'open');

/** Open when the parameter `key` names the calling agent itself. */
export function switchUnlessSelf(capability: Capability, key?: 'agentId'): AgentNeed {
  return (params, agentId) =>
    agentId !== undefined && (key ? params[key] : (params.id ?? params.agentId)) === agentId ? 'open' : capability;
}

/** The right to read or write the parameter `path`, normalised as the handlers do: "link/.." leads elsewhere on disk. */
export function switchPermission(capability: 'read' | 'write'): AgentNeed {
  return ({ path }) => ({ capability, path: normalize(String(path)) });
}
