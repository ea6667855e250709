import { relative, sep } from 'node:path';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { isNotePath } from '../../storage/memory-paths.ts';
import { modelsAway } from '../routing/policy/bond.ts';
import { type HomeNeeds, homeNoteReader, type NoteReader, toldAtHomeText, writesOn } from './home-notes.ts';

interface FileStep extends NoteReader {
  path?: string;
  capability: string;
  /** All below the path. */
  isDeep?: boolean;
}

/** Why the agent may not touch this file of the memory: as a file, too, a note that was told at home is for no model elsewhere. */
export function whyKeptAtHome(
  services: HomeNeeds & Pick<Services, 'paths' | 'knowledge'>,
  { agentId, runId, path, capability, isDeep }: FileStep,
): string | undefined {
  if (!path) return undefined;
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
