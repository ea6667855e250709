import type { Handler } from '../registrar.ts';

export const getAgentFolder: Handler<'agents.core'> = ({ agentId }, { services, scope }) =>
  services.agentCore.info(agentId, scope.kind === 'owner');

export const setHome: Handler<'agents.setHome'> = ({ agentId, home }, { services }) => ({
  home: services.agentCore.setHome(agentId, home),
});

export const setHuman: Handler<'agents.setHuman'> = ({ agentId, text }, { services }) => ({
  human: services.agentCore.setHuman(agentId, text),
});
