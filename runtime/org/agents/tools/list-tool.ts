import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { workingAgents } from '../../../turns/agent-activity.ts';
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
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('List agents'),
  run({ archived }, context) {
    const working = workingAgents(context.services);
    return context.services.agents
      .list({ includeArchived: archived })
      .map((agent) => listedAgent(context, agent, working.has(agent.id)));
  },
});

function listedAgent(context: ToolContext, agent: Agent, working: boolean) {
  const { services } = context;
  const { id, name, role, mode, team, managerId = humanId, modelPolicy, avatar, look, voice } = agent;
  const space = activeSpace(services, agent.spaceId);
  return dropUndefined({
    id,
    name,
    role,
    mode,
    team,
    manager: `${displayNameOf(context, managerId)} (${managerId})`,
    space: space && `${space.name} (${space.id})`,
    status: agent.archivedAt !== undefined ? 'archived' : working ? 'working' : agent.status,
    openTasks: services.tasks.repo.openFor(id).length,
    model: modelPolicy.pin,
    effort: modelPolicy.effort,
    worksOn: agent.deviceId && agentPcName(services, agent.deviceId),
    // How it looks and sounds matters to an agent only of itself.
    ...(id === context.agent.id && { me: true, avatar: avatar.kind, look, voice }),
  });
}
