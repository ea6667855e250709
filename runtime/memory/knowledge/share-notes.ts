import { connectorHas } from '../../../common/connectors/transports.ts';
import { humanId } from '../../../common/ids.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { marksOfItem, ownersMark, sharedMark } from '../../../common/records/note-marks.ts';
import { unmatchedLines } from '../../../common/text/unmatched-lines.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { AgentTexts } from '../../prompts/agent-core/others-text.ts';
import type { Services } from '../../services.ts';
import { agentFiles } from '../../storage/agent-folder.ts';
import { noteId, notePath } from '../../storage/memory-paths.ts';
import { othersIn } from '../../turns/input/speakers.ts';
import { isPrivateSpace } from '../../visibility/private-space.ts';
import { asksOwner, waitsForOwner } from '../colleagues/note-hearers.ts';
import { noteItem } from '../folder/note-item.ts';
import { isThoughtsPath } from '../thoughts.ts';

const notesAtOnce = 200;
const instructionsId = /^agents:([^:]+):_SYSTEM\.md$/;

/** The notes of which the owner has still to say who may hear of them, newest first. */
export async function notesToShare(services: Services): Promise<KnowledgeItem[]> {
  if (!worksForOthers(services)) return [];
  const waiting: KnowledgeItem[] = [];
  for (const [at, note] of (await services.knowledge.newest()).entries()) {
    if (at % notesAtOnce === 0) await nextRound();
    if (isForOthers(services, notePath(note.id)) && waitsForOwner(services, marksOfItem(note))) waiting.push(note);
  }
  const agents = services.agents.list().filter((agent) => worksWithOthers(services, agent));
  return [...agents.flatMap(({ id }) => instructionsToShare(services, id) ?? []), ...waiting];
}

/** A note that is gone meanwhile needs no answer. */
export function shareNotes(
  services: Services,
  { share, keep }: { share: readonly string[]; keep: readonly string[] },
): void {
  const { knowledge, bus, log } = services;
  const mark = (ids: readonly string[], marks: (old: readonly string[]) => readonly string[]) => {
    for (const id of ids) {
      const note = knowledge.get(id);
      if (note && note.expiredAt === undefined) knowledge.mark(id, [...new Set(marks(marksOfItem(note)))]);
    }
  };
  const notesOf = (ids: readonly string[], isShared: boolean) =>
    ids.filter((id) => !shareInstructions(services, id, isShared));
  const without = (marks: readonly string[]) => marks.filter((one) => one !== sharedMark);
  mark(notesOf(share, true), (old) => [...without(old), sharedMark]);
  mark(notesOf(keep, false), (old) => [ownersMark, ...without(old).filter((one) => !asksOwner(services, one))]);
  log.info('notes shared', { by: humanId, shared: share.length, kept: keep.length });
  bus.emit('knowledge.sharing', {});
}

/** Somebody else speaks to the agents, or writes to them. */
function worksForOthers({ db, people, apps }: Services): boolean {
  const isColleague = ({ id, status }: { id: string; status: string }) => id !== humanId && status !== 'revoked';
  return (
    people.list().some(isColleague) ||
    db.get("SELECT 1 FROM members WHERE member_id GLOB 'ext:*' AND left_at IS NULL LIMIT 1") !== undefined ||
    apps.connectors().some((connector) => connectorHas(connector, 'wakes'))
  );
}

function worksWithOthers(services: Services, { id, spaceId }: Agent): boolean {
  const chats = () =>
    services.db.all('SELECT conversation_id AS chat FROM members WHERE member_id = ? AND left_at IS NULL', [id]);
  return !isPrivateSpace(services, spaceId) || chats().some(({ chat }) => othersIn(services, String(chat)).length > 0);
}

/** Turns for others look into the folder at all. */
function isForOthers(services: Services, path: string): boolean {
  const [top, id = ''] = path.split('/');
  if (isThoughtsPath(path)) return false;
  if (top === 'chats') return othersIn(services, id).length > 0;
  const space = top === 'agents' ? services.agents.get(id)?.spaceId : top === 'branches' ? id : undefined;
  return !isPrivateSpace(services, space);
}

// What an agent wrote into its own SYSTEM.md waits for the owner's answer like a note, under an id that no note has.

function instructionsToShare({ agents, agentCore }: Services, agentId: string): KnowledgeItem | undefined {
  const texts = agentCore.texts(agentId);
  const own = texts.forOwnerAlone();
  if (own === texts.others || texts.isKept) return undefined;
  const { name, updatedAt } = agents.require(agentId);
  const text = unmatchedLines(own.split('\n'), texts.others.split('\n')).filter(Boolean).join('\n');
  const path = `agents/${agentId}/_${agentFiles.system}`;
  return { ...noteItem({ path, title: `${name}'s own instructions`, text, updated: updatedAt }), id: noteId(path) };
}

/** Says whether the id meant an agent's instructions. */
function shareInstructions({ agentCore }: Services, id: string, isShared: boolean): boolean {
  const agentId = instructionsId.exec(id)?.[1];
  if (!agentId) return false;
  const texts = agentCore.texts(agentId);
  const own = texts.forOwnerAlone();
  agentCore.writeTexts(agentId, isShared ? new AgentTexts(own) : new AgentTexts(own, texts.others, true));
  return true;
}
