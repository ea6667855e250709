import { worksForOwnerPersonally } from '../../org/agents/personal-agents.ts';
import { agentsVisibleTo } from '../../visibility/visible-agents.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';
import { agentForCaller } from './agent-for-caller.ts';

export const listAgents: Handler<'agents.list'> = (params, context) => {
  const { org, db } = context.services;
  const caller = chatCallerOf(context);
  const agents = org.list({ ...params });
  if (!caller.person) return agents;
  return agents.filter(agentsVisibleTo(db, caller.person)).map((agent) => agentForCaller(caller, agent));
};

export const getAgent: Handler<'agents.get'> = ({ id }, { services }) => services.org.require(id);

export const getInstructions: Handler<'agents.instructions'> = (params, context) => {
  const { services } = context;
  const person = personCallerOf(context);
  const agent = services.org.require(params.id);
  const closed = person && worksForOwnerPersonally(services, person.id, agent);
  return { text: closed ? '' : services.org.instructions(agent.id) };
};

export const getOrgTree: Handler<'agents.org'> = (_, { services }) => services.org.tree();

export const listTemplates: Handler<'agents.templates'> = (_, context) => {
  personCallerOf(context);
  return context.services.org.templates();
};
