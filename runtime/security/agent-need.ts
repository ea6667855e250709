import { normalize } from 'node:path';
import type { JsonObject } from '../../common/json.ts';
import { secretHandleIds } from '../../common/secrets/secret-handles.ts';

/** The security switches that a remote method can depend on. */
type Capability =
  'read' | 'write' | 'commands' | 'web' | 'computer' | 'phone' | 'message' | 'publish' | 'accounts' | 'setup' | 'team';

/**
 * "person" is the person's own press in every mode: who belongs to the company or speaks as them, what protects, and
 * what can't be taken back. "person-secure" is an agent's too in Trust AI mode: ordinary to-dos, entries and parts.
 */
type PlainNeed = 'open' | 'person' | 'person-secure' | Capability;

/** `summary` tells the person what the call does, where its name would not. */
export type NeedOfCall = PlainNeed | { capability: Capability; path?: string; eachTime?: true; summary?: string };

type NeedByParams = (params: JsonObject, agentId: string) => NeedOfCall;

/** What a call by an agent must pass before its handler runs. */
export type AgentNeed = NeedOfCall | NeedByParams;

/** What agents, scripts and browsers with an old key may do with a method. */
export interface CallRule {
  /** What an agent's call must pass. */
  agent: AgentNeed;
  /**
   * A script may call it, which names no agent; "settings": while the settings open the agent's need to all agents.
   * A function picks some of the calls.
   */
  script?: true | 'settings' | ((params: JsonObject) => boolean);
  /**
   * It gives secrets away, lets somebody in or loosens what protects: after a restart, a browser on this PC needs the
   * new start's address for it. Without a word, that is what no agent may do unasked.
   */
  lasts?: boolean | ((params: JsonObject) => boolean);
}

/** What a call with these parameters needs. Without an agent, what one would need in its place. */
export function needOfCall(declared: AgentNeed, params: JsonObject, agentId = ''): NeedOfCall {
  return typeof declared === 'function' ? declared(params, agentId) : declared;
}

/** In every mode the person presses for it, or is asked each time. */
export function isPersonsAlone(need: NeedOfCall): boolean {
  return need === 'person' || (typeof need === 'object' && need.eachTime === true);
}

/** Open when the parameter `key` names the calling agent itself. */
export function switchUnlessSelf(capability: Capability, key?: 'agentId'): NeedByParams {
  return (params, agentId) => ((key ? params[key] : (params.id ?? params.agentId)) === agentId ? 'open' : capability);
}

/** Asked about each time. */
export function exportsPasswords(summary: string): AgentNeed {
  return { capability: 'accounts', eachTime: true, summary };
}

/** The call names a stored secret, and an address or program that would get its value. */
export function passesSecretOn(params: JsonObject): boolean {
  return secretHandleIds(JSON.stringify(params)).length > 0;
}

/** The right to read or write the parameter `path`, normalised as the handlers do: "link/.." leads elsewhere on disk. */
export function switchPermission(capability: 'read' | 'write'): AgentNeed {
  return ({ path }) => ({ capability, path: normalize(String(path)) });
}
