import type { JsonObject } from '../../../../common/json.ts';
import { asObjects, trimmed } from '../../../../common/json.ts';
import { isOwnersOwn, type Message } from '../../../../common/records/message.ts';
import { messageMark, ownersMark } from '../../../../common/records/note-marks.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { speakersOf } from '../../../turns/input/speakers.ts';
import { namesOfColleagues } from '../../../visibility/colleague-turn.ts';
import { scopeFolder } from '../../folder/scopes.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import { type NoteSource, ownersWord, ownSource, sourceFrom } from '../../words/said-by.ts';
import { noteSource } from '../author.ts';
import { logQuietly } from '../quietly.ts';
import { shownText } from '../texts.ts';
import type { AgentMind } from './agent-mind.ts';
import { keptKinds } from './answer-format.ts';
import type { LookRequest } from './look-request.ts';
import { peopleFolder, placeNote } from './place-note.ts';

const maxNotes = 3;

const refusals = {
  lineless: 'it names no line that it is from',
  unbacked: 'nobody gave that approval in their own words',
  fixed: 'that entry is pinned or a reference, and those I leave to the main AI',
  failed: 'it could not be written',
};

/** Writes the notes that an answer wants kept, and has the model told of each that was refused. */
export async function keepNotes(services: Services, mind: AgentMind, request: LookRequest, wanted: unknown) {
  const counts = { kept: 0, dropped: 0, skipped: 0 };
  const notKept = logQuietly(services.log, 'subconscious note not kept', { agentId: mind.agentId });
  for (const item of asObjects(wanted).slice(0, maxNotes)) {
    const end = (await keepNote(services, mind, request, item).catch(notKept)) ?? 'failed';
    if (end in refusals) {
      const title = shownText(services, trimmed(item.title), 120);
      mind.refused.push(`"${title}": ${refusals[end as keyof typeof refusals]}`);
    }
    counts[end === 'kept' ? 'kept' : end === 'unbacked' ? 'dropped' : 'skipped']++;
  }
  return counts;
}

async function keepNote(services: Services, mind: AgentMind, request: LookRequest, item: JsonObject) {
  const [title, text] = [firstChars(services.secrets.redact(trimmed(item.title)), 160), trimmed(item.text)];
  if (!title || !text) return 'skipped';
  const told = Array.isArray(item.from) ? item.from.flatMap((number) => mind.told.get(number) ?? []) : [];
  const lines = told.flatMap(({ messageId }) => (messageId && services.chats.message(messageId)) || []);
  const isOfWake = told.some(({ messageId }) => messageId === undefined);
  if (lines.length === 0 && !isOfWake) return 'lineless';
  const personsWords = mind.recent.filter(({ chat }) => chat === request.conversationId).map(({ person }) => person);
  if (!approvalBacked(`${title}. ${text}`, personsWords.join('\n'))) return 'unbacked';

  const entry = mind.entry(item.n);
  if (entry?.fixed) return 'fixed';
  const place = noteSource(request);
  const marks = [...lines.map(({ id }) => messageMark(id)), ...(isOfWake ? [ownersMark] : [])];
  const heard = {
    folder: noteFolder(request, item.folder),
    title,
    text,
    kind: keptKinds.find((known) => known === item.kind),
    source: sourceOfLines(services, mind, lines, place, marks),
    place,
    at: lines.length > 0 ? Math.max(...lines.map(({ createdAt }) => createdAt)) : services.clock.now(),
    instead: trimmed(item.instead),
  };
  return placeNote(services, heard, entry?.note);
}

/** The lines that it is from say whose words a note holds, and by its marks who may hear of it. */
function sourceOfLines(
  services: Services,
  { agentId }: AgentMind,
  lines: readonly Message[],
  place: string,
  marks: readonly string[],
): NoteSource {
  const names = namesOfColleagues(services, speakersOf(services, agentId, lines).colleagues);
  if (names) return sourceFrom(names, place, marks);
  const source = ownSource(place, marks);
  return lines.length > 0 && lines.every(isOwnersOwn) ? ownersWord(source) : source;
}

function noteFolder({ agent, conversationId }: LookRequest, word: unknown): string {
  if (word === 'people') return peopleFolder;
  if (word === 'agent') return scopeFolder('agent', agent.id);
  if (word === 'chat' && conversationId) return scopeFolder('conversation', conversationId);
  return word === 'branch' && agent.spaceId ? scopeFolder('space', agent.spaceId) : scopeFolder('global');
}
