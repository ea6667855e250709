// Whose words an agent writes down in a turn of the owner's. It may have read them in a note, a mail, a page or a colleague's
// line, and must not find them later as something that the owner or it itself has said.
import { asText } from '../../../common/json.ts';
import { isOwnersOwn, isPartnersLine, type Message } from '../../../common/records/message.ts';
import { messageMark, ownersMark } from '../../../common/records/note-marks.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { keywordsOf } from '../../../common/text/keywords.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { summarizeMarkdown } from '../../prompts/skills/summarize-markdown.ts';
import type { Services } from '../../services.ts';
import { idLikeTokens } from '../../tasks/similar/match-query.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { splitSentences } from './dated-facts.ts';
import { type NoteSource, ownersWord, ownSource, saidBy, sourceFrom } from './said-by.ts';
import { copiedWords, mentionsAnyId, wordOverlapShare } from './text-similarity.ts';

interface Place {
  agentId: string;
  runId?: string;
  conversationId?: string;
}

interface Heard {
  /** "Ann and Ben", "a web page" */
  names: string;
  said: string;
}

/** As long as a skill's may be. */
const maxDescription = 1024;
const partOfIt = 'Part of this text was said by';
const atEnd = new RegExp(`\\s*${partOfIt} (.+)\\.\\s*$`);
/** A long page has some of the words of any text. */
const shareOfTheirs = 2 / 3;
const linesLookedAt = 50;
const notesLookedAt = 8;

/**
 * `source` with those whose words the text goes on with. Without `lines` that it is from, it is the owner's affair: the agent
 * knows what they told it in any of their chats.
 */
export async function sourceOfText(
  services: Services,
  text: string,
  source: string,
  place: Place,
  lines: readonly Message[] = [],
): Promise<NoteSource> {
  const marks = lines.length > 0 ? lines.map(({ id }) => messageMark(id)) : [ownersMark];
  const speakers = sayersOf(services, place.agentId, lines);
  if (!speakers && isSaidWhole(linesIn(services, place).owner, text)) return ownersWord(ownSource(source, marks));
  const heard = (await othersBehindText(services, text, place)).map((one) => one.names);
  const names = joinedNames([speakers, ...heard.filter((name) => !speakers.includes(name))]);
  return names ? sourceFrom(names, source, marks) : ownSource(source, marks);
}

/** Who besides the owner has said the lines, by name. A partner orders as the owner does, and is somebody else all the same. */
export function sayersOf(services: Services, agentId: string, lines: readonly Message[]): string {
  const partners = lines.filter(isPartnersLine).map(({ authorId }) => authorId);
  return namesOfColleagues(services, [...speakersOf(services, agentId, lines).colleagues, ...partners]);
}

/** An agent's instructions as they may be kept: others whose words went in are named at the end. */
export async function withWhoseWords(services: Services, text: string, place: Place): Promise<string> {
  return (await signedText(services, text, place)).text;
}

/** The same for a skill, whose description stands in prompts by itself. */
export async function skillWithWhoseWords(
  services: Services,
  skill: { description: string; body: string },
  place: Place,
): Promise<{ description: string; body: string }> {
  const { text: body, names } = await signedText(services, skill.body, place);
  const by = ` (said by ${names})`;
  if (!names || skill.description.endsWith(by)) return { ...skill, body };
  const description = skill.description.replace(/ \(said by [^()]+\)$/, '') || summarizeMarkdown(skill.body);
  return { body, description: cutText(description, maxDescription - by.length) + by };
}

async function signedText(services: Services, text: string, place: Place): Promise<{ text: string; names: string }> {
  const [signature = '', signed = ''] = atEnd.exec(text) ?? [];
  const words = text.slice(0, text.length - signature.length);
  const heard = await othersBehindText(services, words, place);
  // A page may end with such a line, too, to pass for somebody else's.
  const isCopied = heard.some(({ said }) => said.includes(signature.trim()));
  const before = isCopied ? '' : signed;
  const names = joinedNames([before, ...heard.map((one) => one.names).filter((name) => !before.includes(name))]);
  return { names, text: names ? `${words.trimEnd()}\n\n${partOfIt} ${names}.` : text };
}

function joinedNames(names: readonly string[]): string {
  return [...new Set(names)].filter(Boolean).join(' and ');
}

/** Nobody for what the owner has said, or an agent has found out. */
async function othersBehindText(services: Services, text: string, place: Place): Promise<Heard[]> {
  const { owner, others } = linesIn(services, place);
  const ownersValues = valuesShared(owner, text);
  const ownersShare = (ownersValues !== false && wordOverlapShare(owner, text)) || 0;
  const heard: Heard[] = [];
  for (const one of [...others, ...readOutside(services, place.runId)]) {
    // A long turn has read hundreds of pages.
    await nextRound();
    const share = wordOverlapShare(one.said, text) ?? 0;
    const isTheirValue = valuesShared(one.said, text) && !ownersValues;
    const copied = copiedWords(one.said, text);
    const isCopied = copied !== '' && copiedWords(owner, copied) !== copied;
    if (isTheirValue || isCopied || (share >= shareOfTheirs && share > ownersShare)) heard.push(one);
  }
  const all = [...heard, ...(await notesIn(services, text))];
  const exact = all.filter(({ said }) => valuesShared(said, text));
  return exact.length > 0 ? exact : all;
}

/**
 * Whether all numbers and codes of the text stand there, too; nothing when it has none. A mail may say the same as the owner, and
 * name another account.
 */
function valuesShared(said: string, text: string): boolean | undefined {
  const values = idLikeTokens(text).filter((value) => !/^(?:\d{4}-\d\d-\d\d|\d\d?[:.]\d\d)/.test(value));
  return values.length > 0 ? values.every((value) => mentionsAnyId([value], said)) : undefined;
}

/** Whether each sentence, with its numbers and names, stands in one of the lines. */
function isSaidWhole(lines: string, text: string): boolean {
  const said = lines.split('\n').map((line) => new Set(keywordsOf(line)));
  return splitSentences(text).every((sentence) => {
    const words = keywordsOf(sentence);
    return words.length > 0 && said.some((line) => words.every((word) => line.has(word)));
  });
}

function linesIn(services: Services, { agentId, conversationId }: Place): { owner: string; others: Heard[] } {
  const lines = conversationId ? services.chats.messages(conversationId, { limit: linesLookedAt }) : [];
  const others = lines.flatMap((line) => {
    const names = sayersOf(services, agentId, [line]);
    return names ? { names, said: line.body } : [];
  });
  const own = lines.filter((line) => isOwnersOwn(line) && !isPartnersLine(line));
  return { owner: own.map(({ body }) => body).join('\n'), others };
}

/** What strangers could write: apps and pages. */
function readOutside({ runs }: Services, runId: string | undefined): Heard[] {
  const results = runId ? runs.items(runId, { kinds: ['tool_result'] }) : [];
  return results.flatMap(({ name = '', data }) => {
    const names = /^app\./.test(name) ? 'a connected app' : /^(?:web|browser)\./.test(name) ? 'a web page' : '';
    return names ? { names, said: asText(data.output) } : [];
  });
}

/** Notes that the text copies, sums up or takes in. */
async function notesIn({ knowledge }: Services, text: string): Promise<Heard[]> {
  const found = await knowledge.search({ text: firstChars(text, 2000), limit: notesLookedAt });
  return found.flatMap(({ item: { title, body, source } }) => {
    const names = saidBy(source).replace(/^said by /, '');
    const said = `${title} ${body}`;
    const isTakenIn = () =>
      copiedWords(body, text) !== '' ||
      Math.max(wordOverlapShare(said, text) ?? 0, wordOverlapShare(text, said) ?? 0) >= shareOfTheirs;
    return names && isTakenIn() ? { names, said } : [];
  });
}
