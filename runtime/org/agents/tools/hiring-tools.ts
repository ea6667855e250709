import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwNotFound } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { isGiven } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { refuseOnCompanyAgent } from '../../../visibility/company-agents.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { canHaveReports } from '../../reporting-lines.ts';
import { movingNeeds } from './agent-pcs.ts';
import { hireFields, teamField } from './hire-fields.ts';
import { hireOne } from './hire-one.ts';
import { hireLabel, hireSpace } from './hire-space.ts';

export const templatesTool = defineTool({
  name: 'agents.templates',
  description: 'Lists the agent templates I can hire from, and who a hire reports to.',
  fields: {},
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('List agent templates'),
  run: (_, { services }) =>
    services.agents
      .templates()
      .map(({ key, name, role, description, mode, spaceKind, reportsTo }) =>
        dropUndefined({ key, name, role, description, mode, area: spaceKind, reportsTo }),
      ),
});

export const createAgentTool = defineTool({
  name: 'agents.create',
  description:
    'Hires one agent or a whole team, from a template or a role. Each reports to me unless managerId says otherwise; a head from template "head" stands beside me and reports to the person. A new colleague\'s context starts here, so this is where I name the model and effort of its work; without a model its kind settles one (an agent that leads runs on the frontier tier, one that executes on the strong tier, as the person\'s model choice shifts them).',
  fields: { ...hireFields, agents: teamField },
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  needs: {
    gate: 'team',
    more: ({ agents = [], device }, { services }) =>
      movingNeeds(services, [device, ...agents.map((hire) => hire.device)]),
  },
  refusedNow(context, { agents, ...single }) {
    if (agents && Object.values(single).some(isGiven))
      return 'Give either one hire in the top-level fields or a team in "agents", not both.';
    for (const hire of agents ?? [single]) {
      if (hire.managerId && !canHaveReports(context.services, hire.managerId)) throwNotFound('Manager');
      hireSpace(context, hire);
    }
    return undefined;
  },
  describe({ agents, ...single }, context) {
    const hires = agents ?? [single];
    const start = hires.length > 1 ? `Hire ${hires.length} agents:` : hires[0]?.name?.trim() ? 'Hire agent' : 'Hire';
    return reversibleEffect(cutText(`${start} ${hires.map((hire) => hireLabel(context, hire)).join(', ')}`, 1500));
  },
  async run({ agents, ...single }, context) {
    if (!agents) return hireOne(context, single);
    const results: JsonObject[] = [];
    for (const hire of agents) {
      const label = hire.name || hire.template || hire.role || 'agent';
      results.push(
        await hireOne(context, hire).catch((error) => ({ ok: false, hire: label, error: errorText(error) })),
      );
    }
    return { ok: results.every(({ ok }) => ok), results };
  },
});

export const archiveAgentTool = defineTool({
  name: 'agents.archive',
  description:
    'Archives an agent or myself. The successor takes over role, reports and open tasks; without one they move up to the manager.',
  fields: {
    agentId: is.text().maybe(),
    successorId: is.text().maybe(),
    reason: is.text(300).schema({ minLength: 3 }),
  },
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'team' },
  refusedNow({ services, agent }, { agentId = '', successorId }) {
    if (!isLiveAgentId(services, agentId || agent.id)) throwNotFound('Agent');
    refuseOnCompanyAgent(services, agentId || agent.id);
    if (services.agents.list().length <= 1) return 'The last agent stays.';
    if (successorId && !isLiveAgentId(services, successorId)) throwNotFound('Successor');
    return undefined;
  },
  describe({ agentId, successorId, reason }, context) {
    const id = agentId || context.agent.id;
    const successor = successorId ? ` (successor ${displayNameOf(context, successorId)})` : '';
    return reversibleEffect(`Archive agent ${displayNameOf(context, id)}${successor}: ${cutText(reason, 160)}`, id);
  },
  run({ agentId: given, successorId, reason }, { services, agent }) {
    const { agents } = services;
    const agentId = given || agent.id;
    const reportsMoved = agents.reportsOf(agentId).flatMap(({ id, name }) => (id === successorId ? [] : name));
    agents.archive(agentId, { successorId, by: agent.id });
    const successor = successorId ? agents.require(successorId).name : undefined;
    return dropUndefined({ ok: true, agentId, successor, reportsMovedTo: successor, reportsMoved, reason });
  },
});
