import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { workingAgents } from '../../../turns/agent-activity.ts';
import { agentsFor, readerOfTurn } from '../../../visibility/company-lists.ts';
import type { Reader } from '../../../visibility/readers.ts';
import { activeSpace } from '../../spaces/tools/active-space.ts';
import { agentPcName } from './agent-pcs.ts';

export const listAgentsTool = defineTool({
  name: 'agents.list',
  description:
    'Lists my colleagues, the agents of the company, with id, role, mode, manager, space, model and how busy they are.',
  direct: ['always'],
  fields: { archived: is.boolean.maybe().about('The archived ones too.') },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe: () => reversibleEffect('List agents'),
  run({ archived }, context) {
    const { services, runId } = context;
    const working = workingAgents(services);
    const reader = readerOfTurn(services, runId);
    return agentsFor(services, reader, { includeArchived: archived }).map((agent) => ({
      ...listedAgent(context, reader, agent, working.has(agent.id)),
      ...(reader.isOwner && ownersFacts(context, agent)),
    }));
  },
});

function listedAgent(context: ToolContext, reader: Reader, agent: Agent, working: boolean) {
  const { services } = context;
  const { id, name, role, mode, team, managerId = humanId, avatar, look, voice } = agent;
  const space = activeSpace(services, agent.spaceId);
  const manager = services.agents.get(managerId);
  return dropUndefined({
    id,
    name,
    role,
    mode,
    team,
    manager: !manager || reader.seesAgent(manager) ? `${displayNameOf(context, managerId)} (${managerId})` : undefined,
    space: space && reader.seesSpace(space.id) ? `${space.name} (${space.id})` : undefined,
    status: agent.archivedAt !== undefined ? 'archived' : working ? 'working' : agent.status,
    // How it looks and sounds matters to an agent only of itself.
    ...(id === context.agent.id && { me: true, avatar: avatar.kind, look, voice }),
  });
}

/** How an agent is set up, and how much it has to do for everybody together. */
function ownersFacts({ services }: ToolContext, { id, modelPolicy, deviceId }: Agent) {
  return dropUndefined({
    openTasks: services.tasks.repo.openFor(id).length,
    model: modelPolicy.pin,
    effort: modelPolicy.effort,
    worksOn: deviceId && agentPcName(services, deviceId),
  });
}
