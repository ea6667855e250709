// A note of what others have said names them in its source, "said by Ann · run:…". So it keeps them wherever it goes: into
// older versions, to the owner's other PCs, through a backup. Whatever shows an agent a note's words shows that, too.
import type { KnowledgeItem, KnowledgeSource } from '../../../common/records/knowledge.ts';
import { plainSource, withMarks } from '../../../common/records/note-marks.ts';
import { subconsciousId } from '../companion/author.ts';
import { newSentences, splitSentences } from './dated-facts.ts';
import { wordOverlapShare } from './text-similarity.ts';

const heard = /^(?:agent:)?said by ([^·]+)/;
/** Of a text that goes on with another one, so much at least stood there. */
const shareOfSame = 1 / 3;

declare const known: unique symbol;
/** Where a note's words come from. Whoever writes a note makes one, and so has to know whose words it holds and who may hear them. */
export type NoteSource = string & { readonly [known]: true };

/** The owner's words, or what an agent found out by itself. */
export function ownSource(source: string, marks: readonly string[]): NoteSource {
  return withMarks(source, marks) as NoteSource;
}

/** Only the owner's own lines stand behind it. */
export function ownersWord(source: NoteSource): NoteSource {
  return `user:${source}` as NoteSource;
}

export function sourceFrom(names: string, source: string, marks: readonly string[]): NoteSource {
  return withNames(names, withMarks(source, marks));
}

function withNames(names: string, source: string): NoteSource {
  return `said by ${names.replace(/[·|]/g, ' ')} · ${source}` as NoteSource;
}

/** As it stands in the note's file or row. */
export function storedSource(source: string): NoteSource {
  return source as NoteSource;
}

/** "said by Ann"; empty for what the owner said or an agent found out. */
export function saidBy(source: Partial<KnowledgeSource> | string | undefined): string {
  const names = namesIn(typeof source === 'object' ? source.ref : source);
  return names && `said by ${names}`;
}

/** The source as agents read it beside the names: an address stands there as one, whoever's words the note has. */
export function sourceBesideNames(source: string): string {
  const from = plainSource(source).replace(heard, '').replace(/^· /, '');
  return from.replace(/^(agent|user):(?=.)/, (_, who) => (who === 'user' ? 'user · ' : ''));
}

/** The companion may note a line long after it was said. */
export function saidAt({ createdBy, validFrom, recordedAt }: KnowledgeItem): number {
  return (createdBy === subconsciousId && validFrom) || recordedAt;
}

/** The source of a note's next version: what goes on with their words is still theirs, whoever writes it down. */
export function nextSource(
  old: { source?: NoteSource; text: string },
  next: { source?: NoteSource; title: string; text: string },
): NoteSource | undefined {
  const names = namesIn(old.source);
  if (!names || namesIn(next.source)) return next.source;
  const left = splitSentences(old.text).length - newSentences(next.text, old.text).length;
  if (next.source?.startsWith('user:') && left === 0) return next.source;
  const isSame = (wordOverlapShare(old.text, `${next.title} ${next.text}`) ?? 1) >= shareOfSame;
  return isSame ? withNames(names, next.source ?? 'agent') : next.source;
}

function namesIn(source = ''): string {
  return heard.exec(source)?.[1]?.trim() ?? '';
}
