import type { JsonObject } from '../../../../common/json.ts';
import { asObjects, trimmed } from '../../../../common/json.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import { noteKinds } from '../../../../common/records/knowledge.ts';
import { isOwnersOwn, type Message } from '../../../../common/records/message.ts';
import { messageMark, ownersMark } from '../../../../common/records/note-marks.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { noteFolderFor } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { noteId, notePath } from '../../../storage/memory-paths.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { seesPlace } from '../../colleagues/colleague-memory.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import { newestFirst } from '../../words/dated-facts.ts';
import { type NoteSource, ownersWord, ownSource, sourceFrom } from '../../words/said-by.ts';
import { sayersOf } from '../../words/whose-text.ts';
import { noteSource } from '../author.ts';
import type { SubconsciousHint } from '../hints.ts';
import { logQuietly } from '../quietly.ts';
import { shownText } from '../texts.ts';
import { type AgentMind, noteEntry } from './agent-mind.ts';
import type { LookRequest } from './look-request.ts';
import { type PlacedNote, peopleFolder, placeNote } from './place-note.ts';

const maxNotes = 3;
const maxTold = 10;

const refusals = {
  lineless: 'it names no line that it is from',
  unbacked: 'nobody gave that approval in their own words',
  late: 'memory holds what was said after it',
  failed: 'it could not be written',
  more: 'I keep three at a time, so it needs to be given again',
};

/**
 * Writes the notes that an answer wants kept, and has the model told of each that was refused. Gives a pointer for each that
 * contradicts what only the agent may put right.
 */
export async function keepNotes(services: Services, mind: AgentMind, request: LookRequest, wanted: unknown) {
  const counts = { kept: 0, dropped: 0, skipped: 0 };
  const hints: SubconsciousHint[] = [];
  const notKept = logQuietly(services.log, 'subconscious note not kept', { agentId: mind.agentId });
  for (const [at, item] of asObjects(wanted).slice(0, maxTold).entries()) {
    const placing = at < maxNotes ? keepNote(services, mind, request, item).catch(notKept) : undefined;
    const placed: End = (await placing) ?? { end: placing ? 'failed' : 'more' };
    const { end, path, against } = placed;
    if (end in refusals) {
      const title = shownText(services, trimmed(item.title), 120);
      mind.refused.push(`"${title}": ${refusals[end as keyof typeof refusals]}`);
    }
    if (path && against) hints.push(...contradiction(services, path, against));
    counts[end === 'kept' ? 'kept' : end === 'unbacked' ? 'dropped' : 'skipped']++;
  }
  return { ...counts, hints };
}

type End = Omit<PlacedNote, 'end'> & { end: PlacedNote['end'] | keyof typeof refusals };

async function keepNote(services: Services, mind: AgentMind, request: LookRequest, item: JsonObject): Promise<End> {
  const [title, text] = [firstChars(services.secrets.redact(trimmed(item.title)), 160), trimmed(item.text)];
  if (!title || !text) return { end: 'known' };
  const place = noteSource(request);
  const lines = namedLines(services, mind, item.from);
  const source = sourceOfLines(services, mind, lines, place);
  if (!source) return { end: 'lineless' };
  const personsWords = mind.recent.filter(({ chat }) => chat === request.conversationId).map(({ person }) => person);
  if (!approvalBacked(`${title}. ${text}`, personsWords.join('\n'))) return { end: 'unbacked' };

  const heard = {
    folder: noteFolderFor(services, { ...mind, runId: request.runId }, noteFolder(services, request, item.folder)),
    title,
    text,
    kind: noteKinds.find((known) => known === item.kind),
    source,
    place,
    at: Math.max(...lines.map((line) => line?.createdAt ?? services.clock.now())),
    instead: trimmed(item.instead),
  };
  return placeNote(services, heard, mind.entry(item.n)?.note);
}

/** A pinned note stands in every agent's prompt, and only the main AI changes it. */
function contradiction(services: Services, path: string, against: KnowledgeItem): SubconsciousHint[] {
  const note = services.knowledge.get(noteId(path));
  if (!note) return [];
  const words = shownText(services, `${note.title}: ${newestFirst(note.body)}`, 300);
  const line = `${words} – ${notePath(against.id)} does not say so, and agents go by that: I put it right there, or ask which holds.`;
  const { key, open } = noteEntry(note);
  return [{ id: key, line, open, version: note.recordedAt }];
}

/** The lines that it is from. What woke a turn without one is nothing of a chat's. */
function namedLines({ chats }: Services, mind: AgentMind, numbers: unknown): (Message | undefined)[] {
  const told = Array.isArray(numbers) ? numbers.flatMap((number) => mind.told.get(number) ?? []) : [];
  return told.flatMap(({ messageId }) => (messageId === undefined ? [undefined] : (chats.message(messageId) ?? [])));
}

/** They say whose words a note holds, and who may hear of it. */
function sourceOfLines(
  services: Services,
  mind: AgentMind,
  named: readonly (Message | undefined)[],
  source: string,
): NoteSource | undefined {
  if (named.length === 0) return undefined;
  const lines = named.filter((line) => line !== undefined);
  const marks = [...lines.map(({ id }) => messageMark(id)), ...(lines.length < named.length ? [ownersMark] : [])];
  const names = sayersOf(services, mind.agentId, lines);
  if (names) return sourceFrom(names, source, marks);
  const own = ownSource(source, marks);
  return lines.length === named.length && lines.every(isOwnersOwn) ? ownersWord(own) : own;
}

function noteFolder(services: Services, { agent, runId, conversationId }: LookRequest, word: unknown): string {
  const chat = conversationId && scopeFolder('conversation', conversationId);
  const branch = agent.spaceId && scopeFolder('space', agent.spaceId);
  const folders = { people: peopleFolder, agent: scopeFolder('agent', agent.id), chat, branch };
  const folder = folders[word as keyof typeof folders] || scopeFolder('global');
  const view = colleagueView(services, runId);
  return view && chat && !seesPlace(services, view, folder) ? chat : folder;
}
