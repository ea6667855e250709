// What an agent wrote into its own SYSTEM.md waits for the owner's answer like a note, under an id that no note has.
import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { unmatchedLines } from '../../../common/text/unmatched-lines.ts';
import type { Services } from '../../services.ts';
import { agentFiles } from '../../storage/agent-folder.ts';
import { noteId } from '../../storage/memory-paths.ts';
import { noteItem } from '../folder/note-item.ts';

const place = /^agents:([^:]+):_SYSTEM\.md$/;

export function instructionsToShare({ agents, agentCore }: Services, agentId: string): KnowledgeItem | undefined {
  const { own, others, isKept } = agentCore.texts(agentId);
  if (own === others || isKept) return undefined;
  const { name, updatedAt } = agents.require(agentId);
  const text = unmatchedLines(own.split('\n'), others.split('\n')).filter(Boolean).join('\n');
  const path = `agents/${agentId}/_${agentFiles.system}`;
  return { ...noteItem({ path, title: `${name}'s own instructions`, text, updated: updatedAt }), id: noteId(path) };
}

/** Says whether the id meant an agent's instructions. */
export function shareInstructions({ agentCore }: Services, id: string, isShared: boolean): boolean {
  const agentId = place.exec(id)?.[1];
  if (!agentId) return false;
  const texts = agentCore.texts(agentId);
  agentCore.writeTexts(agentId, isShared ? { own: texts.own, others: texts.own } : { ...texts, isKept: true });
  return true;
}
