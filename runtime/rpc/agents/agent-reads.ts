import { readId, readOptionalBoolean } from '../../../common/fields/params.ts';
import { worksForOwnerPersonally } from '../../org/agents/personal-agents.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { agentsVisibleTo } from '../../sync/visibility/visible-agents.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import { is, nullable, takes } from '../schema.ts';
import { agentForCaller } from './agent-for-caller.ts';

export function addAgentReadMethods(registry: RpcRegistry): void {
  registry.add(
    'agents.list',
    { agent: 'open', person: 'member', params: takes('Lists the agents.', { includeArchived: nullable(is.boolean) }) },
    (params, context) => {
      const { org, db } = context.services;
      const caller = chatCallerOf(context);
      const agents = org.list({ includeArchived: readOptionalBoolean(params, 'includeArchived') });
      if (!caller.person) return agents;
      return agents.filter(agentsVisibleTo(db, caller.person)).map((agent) => agentForCaller(caller, agent));
    },
  );

  registry.add(
    'agents.get',
    { agent: 'open', params: takes('Gives one agent.', { id: is.id }, ['id']) },
    (params, { services }) => services.org.require(readId(params)),
  );

  registry.add(
    'agents.instructions',
    {
      agent: 'setup',
      person: 'ceo',
      params: takes("Gives an agent's instructions (SYSTEM.md).", { id: is.id }, ['id']),
    },
    (params, context) => {
      const { services } = context;
      const person = personCallerOf(context);
      const agent = services.org.require(readId(params));
      const closed = person && worksForOwnerPersonally(services, person.id, agent);
      return { text: closed ? '' : services.org.instructions(agent.id) };
    },
  );

  registry.add(
    'agents.org',
    { agent: 'open', params: takes('Gives the tree of who reports to whom.') },
    (_, { services }) => services.org.tree(),
  );

  registry.add(
    'agents.templates',
    { agent: 'open', person: 'ceo', params: takes('Lists the templates that new agents can start from.') },
    (_, context) => {
      personCallerOf(context);
      return context.services.org.templates();
    },
  );
}
