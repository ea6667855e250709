import { calledBy } from '../../../common/chats/mentions.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { meantBy } from '../../../common/named.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { ConnectorFiles } from '../../storage/connectors/connector-files.ts';

/**
 * Puts the id in the place of the name by which somebody wrote whose job a mailbox is: the name may be another agent's later.
 * Says whether there was one.
 */
export function nameMailAgentsById(file: ConnectorFiles['mail'], agents: readonly Agent[]): boolean {
  const { text, value, problem } = file.read();
  if (problem !== undefined) return false;
  const content = structuredClone(value);
  let isChanged = false;
  for (const entry of Object.values(asObject(content[file.section])).map(asObject)) {
    const meant = typeof entry.agent === 'string' ? agentMeant(entry.agent, agents) : undefined;
    if (!meant || meant.id === entry.agent) continue;
    entry.agent = meant.id;
    isChanged = true;
  }
  if (!isChanged) return false;
  file.write(content, () => {
    if (file.changedSince(text)) throw new OstrelError('conflict', `${file.name} was changed meanwhile.`);
  });
  return true;
}

/** Nobody where two agents have the name. */
export function agentMeant(said: string, agents: readonly Agent[]): Agent | undefined {
  const meant = meantBy(said, agents, calledBy);
  return meant.is === 'one' ? meant.thing : undefined;
}
