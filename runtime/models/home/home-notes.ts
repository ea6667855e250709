// What an agent is told whose model is at home stays there. So its notes lie in folders of their own, and every way in which a
// note's words reach a model asks here.
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import type { Services } from '../../services.ts';
import { folderFor, isHomePath, type NoteFolder } from '../../storage/memory-paths.ts';
import { modelsAway, staysNearbyOn } from '../routing/policy/bond.ts';
import { worksAtHome } from './home-chats.ts';

export type HomeNeeds = Pick<Services, 'runs' | 'turns' | 'agents' | 'kv' | 'settings' | 'accounts' | 'catalog'>;

export const toldAtHomeText = 'What was told to an agent at home is for no model elsewhere, and mine runs there.';

/** An agent in one of its turns, whose people decide what it may hear: so `runId` is undefined only for what no turn does. */
export interface AgentInTurn {
  agentId: string;
  runId: string | undefined;
}

/** For what nobody's turn does. */
export function besideTurns(agentId: string): AgentInTurn {
  return { agentId, runId: undefined };
}

/** Tells the notes that may be shown to the agent's model, by their paths or ids. */
export function homeNoteReader(services: HomeNeeds, reader: AgentInTurn): (path: string) => boolean {
  let isHome: boolean | undefined;
  return (path) => {
    if (!isHomePath(path)) return true;
    isHome ??= hearsHomeWords(services, reader);
    return isHome;
  };
}

/** Whether the agent may be told what is for models at home alone: its context goes nowhere else, nor does anything else here. */
export function hearsHomeWords(services: HomeNeeds, reader: AgentInTurn): boolean {
  return placesOfWords(services, reader).every(Boolean) || !modelsAway(services);
}

/** The same for a note that may be an older version, which lies in no folder. */
export function readsNote(mayRead: (path: string) => boolean, { id, supersedes = '' }: KnowledgeItem): boolean {
  return mayRead(id) && mayRead(supersedes);
}

export function isToldAtHome(services: HomeNeeds, reader: AgentInTurn): boolean {
  return placesOfWords(services, reader).some(Boolean);
}

/** Where the agent's notes go that it wants in this folder. */
export function noteFolderFor(services: HomeNeeds, writer: AgentInTurn, folder: string): NoteFolder {
  return folderFor(folder, isToldAtHome(services, writer));
}

/** Whether the agent may write on in this note: what is told at home and what all agents read never become one. */
export function writesOn(services: HomeNeeds, writer: AgentInTurn, path: string): boolean {
  return isHomePath(path) === isToldAtHome(services, writer);
}

/** For each of the turns that it may be about: whether what is said there stays at home for good. */
function placesOfWords({ runs, turns, ...services }: HomeNeeds, { agentId, runId }: AgentInTurn): boolean[] {
  const run = runId ? runs.get(runId) : undefined;
  const live = turns.routesOf(agentId).map(({ bound, modelId }) => ({ bound, modelId }));
  const routes = run?.model ? [{ bound: run.route?.bound, modelId: run.model }] : live;
  if (routes.length > 0)
    return routes.map(({ bound, modelId }) => bound !== undefined && staysNearbyOn(services, modelId));
  return [worksAtHome(services, services.agents.get(agentId))];
}
