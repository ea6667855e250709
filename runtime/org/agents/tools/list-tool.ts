import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { workingAgents } from '../../../turns/agent-activity.ts';
import { agentsFor, readerOfTurn } from '../../../visibility/company-lists.ts';
import { listedAgent, listedWords } from '../../agent-texts/told-of-agents.ts';

export const listAgentsTool = defineTool({
  name: 'agents.list',
  description: `Lists my colleagues, the agents of the company, with ${listedWords}.`,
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
    return agentsFor(services, reader, { includeArchived: archived }).map((agent) =>
      dropUndefined({
        ...listedAgent(agent, { context, reader, working: working.has(agent.id) }),
        // How much it has to do for everybody together.
        openTasks: reader.isOwner ? services.tasks.repo.openFor(agent.id).length : undefined,
      }),
    );
  },
});
