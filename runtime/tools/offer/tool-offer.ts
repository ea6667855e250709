import type { Agent } from '../../../common/records/agent.ts';
import type { EngineCaps } from '../../engines/contract/engine.ts';
import type { ToolSpec } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';

export interface ToolOffer {
  /** For an engine that offers tools to its model itself. */
  native: ToolSpec[];
  /** The names served over MCP. */
  hub: string[];
  /** Both together, sorted. */
  names: string[];
}

export function toolOffer(
  { tools }: Services,
  { agent, mode }: { agent: Agent; mode: string },
  { dynamicTools, mcp, ownTools, noShell }: EngineCaps,
): ToolOffer {
  const offered = dynamicTools ? tools.offerFor(agent, mode, { ownTools, noShell }) : [];
  const native = offered.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
  const hub = mcp ? tools.offerFor(agent, mode, { ownTools: true }).map(({ name }) => name) : [];
  return { native, hub, names: [...new Set([...native.map(({ name }) => name), ...hub])].sort() };
}
