import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { addAgentReadMethods } from './agent-reads.ts';
import { addArchiveMethods } from './archive-agent.ts';
import { addCancelRun } from './cancel-run.ts';
import { addCreateAgent } from './create-agent.ts';
import { addNewPortrait } from './new-portrait.ts';
import { addRunReadMethods } from './run-reads.ts';
import { addSpaceMethods } from './spaces.ts';
import { addUpdateAgent } from './update-agent.ts';

export function registerOrgRpc(registry: RpcRegistry): void {
  addSpaceMethods(registry);
  addAgentReadMethods(registry);
  addCreateAgent(registry);
  addUpdateAgent(registry);
  addNewPortrait(registry);
  addArchiveMethods(registry);
  addRunReadMethods(registry);
  addCancelRun(registry);
}
