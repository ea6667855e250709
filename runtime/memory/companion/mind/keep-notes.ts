import type { JsonObject } from '../../../../common/json.ts';
import { asObject, trimmed } from '../../../../common/json.ts';
import { isOwnersOwn, type Message } from '../../../../common/records/message.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { speakersOf } from '../../../turns/input/speakers.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import { type NoteSource, ownersWord, ownSource, sourceFrom } from '../../words/said-by.ts';
import { wordOverlapShare } from '../../words/text-similarity.ts';
import { isGrounded, noteSource } from '../author.ts';
import { logQuietly } from '../quietly.ts';
import type { AgentMind } from './agent-mind.ts';
import { keptKinds } from './answer-format.ts';
import type { LookRequest } from './look-request.ts';
import { peopleFolder, placeNote } from './place-note.ts';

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
  const [title, text] = [firstChars(services.secrets.redact(trimmed(item.title)), 160), trimmed(item.text)];
  if (!title || !text || !isGrounded(mind.recent.map(({ source }) => source).join('\n'), title, text)) return 'skipped';
  const personsWords = mind.recent.filter(({ chat }) => chat === request.conversationId).map(({ person }) => person);
  if (!approvalBacked(`${title}. ${text}`, personsWords.join('\n'))) return 'dropped';

  const entry = mind.entry(item.n);
  if (entry?.fixed) return 'skipped';
  const lines = namedLines(services, mind, item.from);
  const place = noteSource(request);
  const heard = {
    folder: noteFolder(request, item.folder),
    title,
    text,
    kind: keptKinds.find((known) => known === item.kind),
    source:
      sourceOfLines(services, mind, lines, place) ??
      sourceOfWords(mind, `${title} ${text}`, personsWords.join('\n'), place),
    place,
    at: lines.length > 0 ? Math.max(...lines.map(({ createdAt }) => createdAt)) : services.clock.now(),
    instead: trimmed(item.instead),
  };
  return placeNote(services, heard, entry?.note);
}

/** The lines that the model says a note is from. */
function namedLines({ chats }: Services, mind: AgentMind, numbers: unknown): Message[] {
  const told = Array.isArray(numbers) ? numbers.flatMap((number) => mind.told.get(number) ?? []) : [];
  return told.flatMap(({ messageId }) => (messageId && chats.message(messageId)) || []);
}

function sourceOfLines(services: Services, mind: AgentMind, lines: Message[], place: string): NoteSource | undefined {
  if (lines.length === 0) return undefined;
  const names = namesOfColleagues(services, speakersOf(services, mind.agentId, lines).colleagues);
  if (names) return sourceFrom(names, place);
  return lines.every(isOwnersOwn) ? ownersWord(ownSource(place)) : ownSource(place);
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
