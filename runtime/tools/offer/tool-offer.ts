import type { Agent } from '../../../common/records/agent.ts';
import type { EngineCaps } from '../../engines/contract/engine.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';
import { toolSpec } from './tool-spec.ts';

export interface ToolOffer {
  /** For an engine that offers tools to its model itself. */
  native: ToolSpec[];
  /** The names served over MCP. */
  hub: string[];
  /** Both together, sorted. */
  names: string[];
}

export function toolOffer(
  services: Services,
  { agent, mode }: { agent: Agent; mode: string },
  { dynamicTools, mcp, ownTools, noShell }: EngineCaps,
): ToolOffer {
  const { tools } = services;
  const offered = dynamicTools ? tools.offerFor(agent, mode, { ownTools, noShell }) : [];
  const native = offered.map((tool) => toolSpec(services, tool));
  const hub = mcp ? tools.offerFor(agent, mode, { ownTools: 'asks' }).map(({ name }) => name) : [];
  return { native, hub, names: [...new Set([...native.map(({ name }) => name), ...hub])].sort() };
}
