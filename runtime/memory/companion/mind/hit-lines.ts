import { attempt } from '../../../../common/attempt.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import type { Services } from '../../../services.ts';
import type { HeadedCandidate } from '../../finder/subconscious-search.ts';
import { subconsciousSearch } from '../../finder/subconscious-search.ts';
import { headed, shownText } from '../texts.ts';
import { type AgentMind, noteEntry } from './agent-mind.ts';
import type { LookRequest } from './look-request.ts';
import { noteLine, titleAndDescription } from './note-line.ts';

const maxHits = 12;
const strangersText = "a stranger's text – read before trusting";

/**
 * What the word search finds for the texts, those for the first one first: many words of less weight would push out what
 * few right ones find. An entry is shown once; after that its number stands for it.
 */
export async function hitLines(
  services: Services,
  mind: AgentMind,
  request: LookRequest,
  texts: readonly string[],
): Promise<string> {
  const { agent, runId, conversationId, mode } = request;
  const lines: string[] = [];
  const known: string[] = [];
  const hits = new Map<string, HeadedCandidate>();
  for (const text of texts) {
    const limit = maxHits - hits.size;
    const found =
      limit > 0 ? await subconsciousSearch(services, { agent, runId, conversationId, mode, text, limit: maxHits }) : [];
    for (const hit of found.filter(({ id }) => !hits.has(id)).slice(0, limit)) hits.set(hit.id, hit);
  }
  for (const hit of hits.values()) {
    const key = hit.id.replace(/^note:/, '');
    const note = key === hit.id ? undefined : attempt(() => services.knowledge.get(key));
    const number = mind.numbers.get(key) ?? 0;
    if (mind.entries.has(number) && mind.shown.get(number) === (note?.recordedAt ?? 0)) known.push(`#${number}`);
    else lines.push(hitLine(services, mind, hit, key, note) + (hit.head ? ` – begins: ${hit.head}` : ''));
  }
  const before = `${lines.length > 0 ? 'And' : 'The word search found'}, shown before: ${known.join(', ')}.`;
  return [headed('The word search found for these words:', lines.join('\n')), known.length > 0 && before]
    .filter(Boolean)
    .join('\n');
}

function hitLine(
  services: Services,
  mind: AgentMind,
  hit: HeadedCandidate,
  key: string,
  note: KnowledgeItem | undefined,
): string {
  if (note) return noteLine(services, mind.agentId, mind.show(noteEntry(note), note.recordedAt), note);
  const isPublic = hit.kind === 'public-skill';
  const number = mind.show({ key, open: openCall(services, hit) });
  const origin = isPublic && hit.origin ? ` – ${shownText(services, hit.origin, 140)}` : '';
  return `#${number} ${isPublic ? `public skill (${strangersText})` : hit.kind}: ${titleAndDescription(services, hit)}${origin}`;
}

function openCall({ secrets }: Services, { id, kind, handles }: HeadedCandidate): string {
  if (kind === 'secret') return secrets.redact(handles ?? id.replace(/^secret:/, 'secret://'));
  return kind === 'public-skill'
    ? `library.open "${id.replace(/^library:/, '')}" – ${strangersText}`
    : `knowledge.open "${id}"`;
}
