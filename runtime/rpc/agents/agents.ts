import { OstrelError } from '../../../common/errors.ts';
import { isHumanId, isPersonId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { createFaceTask } from '../../org/agents/face-task.ts';
import { worksForOwnerPersonally } from '../../org/agents/own-agents.ts';
import { lineReaches } from '../../org/reporting-lines.ts';
import { refuseOnCompanyAgent } from '../../visibility/company-agents.ts';
import { agentsFor } from '../../visibility/company-lists.ts';
import { agentForColleague } from '../../visibility/visible-agents.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import { colleagueCallerOf, readerOfCall } from '../callers/who-calls.ts';
import type { Handler } from '../registrar.ts';
import { guardPersonalAgent } from './guard-personal-agent.ts';

export function agentForCaller({ colleague }: ChatCallerView, agent: Agent): Agent {
  return colleague ? agentForColleague(colleague.id, agent, colleague.role === 'ceo') : agent;
}

export const listAgents: Handler<'agents.list'> = (params, context) => {
  const caller = chatCallerOf(context);
  return agentsFor(context.services, readerOfCall(context), { ...params }).map((agent) =>
    agentForCaller(caller, agent),
  );
};

export const getAgent: Handler<'agents.get'> = ({ id }, { services }) => services.agents.require(id);

export const getInstructions: Handler<'agents.instructions'> = (params, context) => {
  const { services } = context;
  const colleague = colleagueCallerOf(context);
  const agent = services.agents.require(params.id);
  const closed = colleague && worksForOwnerPersonally(services, colleague.id, agent);
  return { text: closed ? '' : services.agents.instructions(agent.id, colleague ? 'others' : 'owner') };
};

export const getOrgTree: Handler<'agents.org'> = (_, { services }) => services.agents.tree();

export const listTemplates: Handler<'agents.templates'> = (_, context) => {
  colleagueCallerOf(context);
  return context.services.agents.templates();
};

export const createAgent: Handler<'agents.create'> = (params, context) => {
  const { agents, db } = context.services;
  const caller = chatCallerOf(context);
  const input = { ...params, createdBy: caller.id };
  if (input.home !== undefined && context.scope.kind !== 'owner') {
    throw new OstrelError('forbidden', 'Choose the home folder in the app on this PC.');
  }
  if (!caller.colleague) return agents.create(input);

  // Only an agent can be named as manager of a hire; a person takes over in a second step, or the hire is undone.
  const managerId = input.managerId && caller.real(input.managerId);
  const agent = db.tx(() => {
    const hired = agents.create({ ...input, managerId: isHumanId(managerId) ? undefined : managerId });
    return isPersonId(managerId) ? agents.update(hired.id, { managerId }) : hired;
  });
  return agentForCaller(caller, agent);
};

export const restoreAgent: Handler<'agents.restore'> = (params, context) => {
  const caller = chatCallerOf(context);
  return agentForCaller(caller, context.services.agents.restore(params.id));
};

export const archiveAgent: Handler<'agents.archive'> = (params, context) => {
  const { services, scope } = context;
  const colleague = colleagueCallerOf(context);
  const { id, successorId } = params;
  refuseOnCompanyAgent(services, id);

  // A successor from elsewhere in the organisation changes the place of both.
  if (colleague && successorId && !lineReaches(services, id, successorId)) {
    for (const agentId of [id, successorId]) guardPersonalAgent(services, colleague.id, agentId);
  }
  services.agents.archive(id, { successorId, by: callingAgentId(scope) });
  return { ok: true };
};

export const newPortrait: Handler<'agents.newPortrait'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const agent = services.agents.require(caller.real(params.id));
  if (caller.colleague && worksForOwnerPersonally(services, caller.id, agent)) {
    throw new OstrelError('forbidden', 'This agent works for the owner personally – its look stays as he set it.', {
      details: { agentId: agent.id },
    });
  }
  const taskId = createFaceTask(services, agent, { again: services.clock.now() });
  if (taskId) return { taskId };
  throw new OstrelError(
    'unavailable',
    `${agent.name} cannot make a portrait here: it is archived or works on another PC. Ask on that PC.`,
  );
};
