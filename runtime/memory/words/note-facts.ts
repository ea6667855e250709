import type { KnowledgeItem } from '../../../common/records/knowledge.ts';
import { dateAndTime } from '../../../common/time/format-time.ts';
import { utcDay } from '../../../common/time/time-texts.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { isColleague, isMailSender } from '../../visibility/colleague-ids.ts';
import { type ColleagueTurnNeeds, ColleagueView } from '../../visibility/colleague-turn.ts';
import { type Note, noteOpener } from '../colleagues/colleague-memory.ts';
import type { MemoryNote } from '../folder/note-file.ts';
import { noteHasEnded } from '../knowledge/note-end.ts';
import { newestFactsFirst } from './dated-facts.ts';
import { saidAt, saidBy } from './said-by.ts';

declare const told: unique symbol;
/** What stands beside a note's words wherever an agent is shown them. */
export type NoteFacts = readonly string[] & { readonly [told]: true };
/** What a search shows an agent. */
export type FoundWords = string & { readonly [told]: true };

type Needs = ColleagueTurnNeeds & Pick<Services, 'clock' | 'settings'>;

type Fact = (note: KnowledgeItem, services: Needs) => string;

/**
 * What each field of a note adds to its facts. Its day stands beside them already: what goes by a note's age takes `saidAt`, as
 * that does. The others stand in its words, or only `memory.read` tells them.
 */
const besideWords = {
  path: undefined,
  title: undefined,
  description: undefined,
  text: undefined,
  kind: undefined,
  tags: undefined,
  updated: undefined,
  source: ({ source }) => saidBy(source),
  validFrom: undefined,
  validTo: endText,
  by: undefined,
  confidence: undefined,
  untrusted: undefined,
  extra: undefined,
} satisfies Record<keyof MemoryNote, Fact | undefined>;

/** Whose words a note has, when they end, and that not everybody who reads the turn's answer may know them. */
export function noteFacts(
  services: Needs,
  { runId }: { runId: string | undefined },
): (note: KnowledgeItem) => NoteFacts {
  const isForAll = openToReaders(services, runId);
  return (note) => {
    const facts = Object.values(besideWords).map((fact) => fact?.(note, services));
    const closed = !isForAll(note) && 'not everybody in this chat may know it';
    return [...facts, closed].filter(Boolean) as readonly string[] as NoteFacts;
  };
}

function endText(note: KnowledgeItem, services: Needs): string {
  if (!note.validTo) return '';
  const verb = noteHasEnded(note, services.clock.now()) ? 'ended' : 'until';
  return `${verb} ${dateAndTime(note.validTo, personZone(services))}`;
}

export function wordsOfNote(note: KnowledgeItem, facts: NoteFacts): FoundWords {
  return `${note.title} (${[utcDay(saidAt(note)), ...facts].join(', ')}): ${newestFactsFirst(note.body)}` as FoundWords;
}

/** Of a file or a catalog, which are nobody's word here. */
export function plainWords(text: string): FoundWords {
  return text as FoundWords;
}

/** A turn opens whatever its own people may know, and in a group others read the answer, too. */
function openToReaders(services: Needs, runId: string | undefined): (note: Note) => boolean {
  const run = runId ? services.runs.get(runId) : undefined;
  const members = run?.conversationId ? services.chats.members(run.conversationId) : [];
  // What is said in a mailbox's chat is sent to nobody.
  const readers = members.map(({ memberId }) => memberId).filter((id) => isColleague(id) && !isMailSender(id));
  return run && readers.length > 0 ? noteOpener(services, new ColleagueView(services, readers, run)) : () => true;
}
