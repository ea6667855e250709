import { join } from 'node:path';
import { OstrelError } from '../../common/errors.ts';
import { dataEntries } from './data-entries.ts';

export const agentFiles = {
  system: 'SYSTEM.md',
  human: 'HUMAN.md',
  manifest: 'agent.json',
  skills: 'skills',
  lastPrompt: 'last-prompt.md',
  lastRun: 'last-run.md',
} as const;

export function isAgentFolderName(id: string): boolean {
  return /^[A-Za-z0-9][\w.-]{0,79}$/.test(id) && !id.includes('..');
}

export function agentsDir(data: string): string {
  return join(data, dataEntries.agents);
}

/** No path is ever built from an id that could lead out of the agents' folder. */
export function agentFolderPath(data: string, agentId: string): string {
  if (!isAgentFolderName(agentId)) throw new OstrelError('bad_request', 'Invalid agent folder.');
  return join(agentsDir(data), agentId);
}

export function agentSystemFile(data: string, agentId: string): string {
  return join(agentFolderPath(data, agentId), agentFiles.system);
}

export function agentHumanFile(data: string, agentId: string): string {
  return join(agentFolderPath(data, agentId), agentFiles.human);
}

export function agentManifestPath(data: string, agentId: string): string {
  return join(agentFolderPath(data, agentId), agentFiles.manifest);
}

export function agentSkillsDir(data: string, agentId: string): string {
  return join(agentFolderPath(data, agentId), agentFiles.skills);
}
