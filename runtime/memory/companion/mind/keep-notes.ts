import type { JsonObject } from '../../../../common/json.ts';
import { asObject, trimmed } from '../../../../common/json.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { foldForMatch } from '../../../../common/text/keywords.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { noteId, notePath, noteSlug } from '../../folder/memory-paths.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { isThoughtsPath } from '../../thoughts.ts';
import { folderNotes, sameNote } from '../../tools/folder-notes.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import { type NoteSource, ownSource, sourceFrom } from '../../words/said-by.ts';
import { wordOverlapShare } from '../../words/text-similarity.ts';
import { isFixedNote, isGrounded, noteSource, subconsciousId } from '../author.ts';
import { logQuietly } from '../quietly.ts';
import type { AgentMind } from './agent-mind.ts';
import { keptKinds } from './answer-format.ts';
import type { LookRequest } from './look-request.ts';
import { mergePersonNote, peopleFolder } from './person-note.ts';

const maxNotes = 3;

/** Writes the notes that an answer wants kept, as far as they stand in what the model was shown. */
export async function keepNotes(services: Services, mind: AgentMind, request: LookRequest, wanted: unknown) {
  const counts = { kept: 0, dropped: 0, skipped: 0 };
  const notKept = logQuietly(services.log, 'subconscious note not kept', { agentId: mind.agentId });
  for (const item of Array.isArray(wanted) ? wanted.slice(0, maxNotes) : []) {
    counts[(await keepNote(services, mind, request, asObject(item)).catch(notKept)) ?? 'skipped']++;
  }
  return counts;
}

async function keepNote(services: Services, mind: AgentMind, request: LookRequest, item: JsonObject) {
  const { knowledge, secrets, clock } = services;
  const [title, text] = [firstChars(secrets.redact(trimmed(item.title)), 160), trimmed(item.text)];
  if (!title || !text || !isGrounded(mind.recent.map(({ source }) => source).join('\n'), title, text)) return 'skipped';
  const personsWords = mind.recent.filter(({ chat }) => chat === request.conversationId).map(({ person }) => person);
  if (!approvalBacked(`${title}. ${text}`, personsWords.join('\n'))) return 'dropped';

  const entry = mind.entry(item.n);
  if (entry?.fixed) return 'skipped';
  const folder = noteFolder(request, item.folder);
  const target = entry?.note ? knowledge.get(entry.note) : await sameNoteIn(services, folder, title, text);
  if (target && (isFixedNote(target) || isThoughtsPath(notePath(target.id)))) return 'skipped';

  const path = target && notePath(target.id);
  const kind = keptKinds.find((known) => known === item.kind);
  const source = sourceOfWords(mind, `${title} ${text}`, personsWords.join('\n'), noteSource(request));
  const note = { path, folder, title, text, kind, source, by: subconsciousId };
  const person = path?.startsWith(`${peopleFolder}/`) && knowledge.memoryRead(path);
  if (person) {
    const merged = mergePersonNote(
      person.text,
      text,
      `${localDate(clock.now(), personZone(services))}, ${note.source}`,
    );
    if (!merged) return 'skipped';
    Object.assign(note, { title: person.title, text: merged, source: person.source || note.source });
  }
  return knowledge.memoryWrite(note).outcome === 'unchanged' ? 'skipped' : 'kept';
}

/** Theirs when a colleague has said more of it than the person. */
function sourceOfWords({ recent }: AgentMind, text: string, person: string, source: string): NoteSource {
  const shareIn = (said: string) => wordOverlapShare(said, text) ?? 0;
  const persons = shareIn(person);
  const theirs = recent.flatMap(({ colleagues }) => colleagues).filter(({ said }) => shareIn(said) > persons);
  const names = [...new Set(theirs.map(({ name }) => name))].join(' and ');
  return names ? sourceFrom(names, source) : ownSource(source);
}

function noteFolder({ agent, conversationId }: LookRequest, word: unknown): string {
  if (word === 'people') return peopleFolder;
  if (word === 'agent') return scopeFolder('agent', agent.id);
  if (word === 'chat' && conversationId) return scopeFolder('conversation', conversationId);
  return word === 'branch' && agent.spaceId ? scopeFolder('space', agent.spaceId) : scopeFolder('global');
}

async function sameNoteIn(services: Services, folder: string, title: string, text: string) {
  const notes = await folderNotes(services, folder);
  return folder === peopleFolder ? findPersonNote(services, notes, title) : sameNote(notes, title, text);
}

/** By the name alone: two people may have much in common. The listing holds only the newest notes. */
function findPersonNote({ knowledge }: Services, notes: KnowledgeItem[], name: string): KnowledgeItem | undefined {
  const isTheirs = (note?: KnowledgeItem) => note !== undefined && foldForMatch(note.title) === foldForMatch(name);
  return notes.find(isTheirs) ?? [knowledge.get(noteId(`${peopleFolder}/${noteSlug(name)}.md`))].find(isTheirs);
}
