import { existsSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { agentFiles, agentsDir } from '../../storage/agent-folder.ts';
import { isNotePath } from '../../storage/memory-paths.ts';
import { modelsAway } from '../routing/policy/bond.ts';
import { worksAtHome } from './home-chats.ts';
import {
  type AgentInTurn,
  type HomeNeeds,
  hearsHomeWords,
  homeNoteReader,
  toldAtHomeText,
  writesOn,
} from './home-notes.ts';

const ofLastTurn: string[] = [agentFiles.lastPrompt, agentFiles.lastRun];

interface FileStep extends AgentInTurn {
  path?: string;
  capability: string;
  /** All below the path. */
  isDeep?: boolean;
}

/**
 * Why the agent may not touch this file: as a file, too, what was told at home is for no model elsewhere. That holds for the
 * memory's notes, and for what the app writes down of each agent's last turn.
 */
export function whyKeptAtHome(
  services: HomeNeeds & Pick<Services, 'paths' | 'knowledge'>,
  { agentId, runId, path, capability, isDeep }: FileStep,
): string | undefined {
  if (!path) return undefined;
  if (capability !== 'write' && tellsOfHomeTurn(services, { agentId, runId, path, isDeep }))
    return `${toldAtHomeText} Not ${path}.`;
  const { memory } = services.knowledge;
  const [root, real] = [resolveRealPath(memory.root), resolveRealPath(path, services.paths.workspace)];
  const isInside = realPathWithin(root, real);
  if (!isInside && !(isDeep && realPathWithin(real, root))) return undefined;
  const place = isInside ? relative(root, real).split(sep).join('/') : '';
  const agent = { agentId, runId };
  if (capability === 'write')
    return isNotePath(place) && modelsAway(services) && !writesOn(services, agent, place)
      ? `What is told at home lies apart from what all agents know. I note it with memory.write, which sees to that: not ${path}.`
      : undefined;
  const mayRead = homeNoteReader(services, agent);
  const isClosed = !mayRead(place) || (isDeep && memory.files([place]).some(({ rel }) => !mayRead(rel)));
  return isClosed ? `${toldAtHomeText} Not ${path}.` : undefined;
}

function tellsOfHomeTurn(
  services: HomeNeeds & Pick<Services, 'paths'>,
  { path = '', isDeep, ...reader }: Omit<FileStep, 'capability'>,
): boolean {
  const { agents, paths } = services;
  const [folder, real] = [resolveRealPath(agentsDir(paths.data)), resolveRealPath(path, paths.workspace)];
  const isInside = realPathWithin(folder, real);
  if (!isInside && !(isDeep && realPathWithin(real, folder))) return false;
  const [of = '', name = ''] = isInside ? relative(folder, real).split(sep) : [];
  const files = isDeep && !name ? ofLastTurn : ofLastTurn.filter((one) => one === name);
  const wasWritten = (id: string) => files.some((file) => existsSync(join(folder, id, file)));
  const others = agents.list({ includeArchived: true }).filter(({ id }) => id !== reader.agentId && (!of || id === of));
  const told = files.length > 0 && others.some((agent) => wasWritten(agent.id) && worksAtHome(services, agent));
  return told && !hearsHomeWords(services, reader);
}
