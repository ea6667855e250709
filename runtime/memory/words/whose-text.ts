// Whose words an agent writes down in a turn of the owner's. It may have read them in a note, a mail, a page or a colleague's
// line, and must not find them later as something that the owner or it itself has said.
import { asText } from '../../../common/json.ts';
import { isOwnersOwn } from '../../../common/records/message.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { summarizeMarkdown } from '../../prompts/skills/summarize-markdown.ts';
import type { Services } from '../../services.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { type NoteSource, ownSource, saidBy, sourceFrom } from './said-by.ts';
import { wordOverlapShare } from './text-similarity.ts';

interface Place {
  agentId: string;
  runId?: string;
  conversationId?: string;
}

interface Heard {
  names: string;
  said: string;
}

/** As long as a skill's may be. */
const maxDescription = 1024;
const partOfIt = 'Part of this text was said by';
/** A long page has some of the words of any text. */
const shareOfTheirs = 2 / 3;
const linesLookedAt = 50;
const notesLookedAt = 8;

/** `source` with those whose words the text goes on with. */
export async function sourceOfText(
  services: Services,
  text: string,
  source: string,
  place: Place,
): Promise<NoteSource> {
  const names = await othersBehindText(services, text, place);
  return names ? sourceFrom(names, source) : ownSource(source);
}

/** An agent's instructions as they may be kept: others whose words went in are named at the end. */
export async function withWhoseWords(services: Services, text: string, place: Place): Promise<string> {
  const names = text.includes(partOfIt) ? '' : await othersBehindText(services, text, place);
  return names ? `${text.trimEnd()}\n\n${partOfIt} ${names}.` : text;
}

/** The same for a skill, whose description stands in prompts by itself. */
export async function skillWithWhoseWords(
  services: Services,
  skill: { description: string; body: string },
  place: Place,
): Promise<{ description: string; body: string }> {
  const body = await withWhoseWords(services, skill.body, place);
  const [, names] = new RegExp(`${partOfIt} (.+)\\.\\s*$`).exec(body) ?? [];
  const by = ` (said by ${names})`;
  if (!names || skill.description.endsWith(by)) return { ...skill, body };
  return {
    body,
    description: cutText(skill.description || summarizeMarkdown(skill.body), maxDescription - by.length) + by,
  };
}

/** "Ann and a web page"; empty for what the owner has said, or an agent has found out. */
export async function othersBehindText(services: Services, text: string, place: Place): Promise<string> {
  const { owner, others } = linesIn(services, place);
  const ownersShare = wordOverlapShare(owner, text) ?? 0;
  const heard = [...others, ...readOutside(services, place.runId)].filter(({ said }) => {
    const share = wordOverlapShare(said, text) ?? 0;
    return share >= shareOfTheirs && share > ownersShare;
  });
  return [...new Set([...heard, ...(await notesIn(services, text))].map(({ names }) => names))].join(' and ');
}

function linesIn(services: Services, { agentId, conversationId }: Place): { owner: string; others: Heard[] } {
  const lines = conversationId ? services.chats.messages(conversationId, { limit: linesLookedAt }) : [];
  const others = lines.flatMap((line) => {
    const { colleagues } = speakersOf(services, agentId, [line]);
    return colleagues.length > 0 ? { names: namesOfColleagues(services, colleagues), said: line.body } : [];
  });
  return { owner: lines.flatMap((line) => (isOwnersOwn(line) ? line.body : [])).join('\n'), others };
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
      Math.max(wordOverlapShare(said, text) ?? 0, wordOverlapShare(text, said) ?? 0) >= shareOfTheirs;
    return names && isTakenIn() ? { names, said } : [];
  });
}
