// A member's turn reads the workspace for them, and tells them what they want to know. Only where others' words in its context
// may have had it tell something (`planted-words.ts`), it goes by whether their own words are about that file: else the owner is
// asked.
import { basename } from 'node:path';
import { keywordsOf } from '../../../common/text/keywords.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';
import { originalOf } from '../../turns/ledger/original.ts';
import type { Entry } from '../../turns/ledger/read-entry.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import {
  type ColleagueTurnNeeds,
  type ColleagueView,
  colleagueView,
  threadOfTurn,
} from '../../visibility/colleague-turn.ts';
import { seesStoredFile } from './hidden-files.ts';
import { filesRead } from './learned-name.ts';
import { plantedWords } from './planted-words.ts';

const linesLookedAt = 50;
const sameBeginning = 4;

type Needs = ColleagueTurnNeeds & Pick<Services, 'paths' | 'files' | 'ledger' | 'secrets' | 'security' | 'tools'>;

/** The files that the text tells of, though others' words led there, and not those of the people whom the turn is for. */
export function unaskedIn(services: Needs, runId: string | undefined, text: string): string[] {
  const view = colleagueView(services, runId);
  const asked = view && wordsOf(services, view);
  if (!view || !asked) return [];
  const told = new Set(keywordsOf(text).filter((word) => !asked.includes(word)));
  const entries = entriesOf(services, view);
  const found = readings(services, view, entries).flatMap(({ path, lines }) => {
    const quoted = lines.filter((line) => isQuoted(line, told));
    return quoted.length > 0 && !isAbout(asked, path, quoted) ? { path, words: quoted.flat() } : [];
  });
  if (found.length === 0) return [];
  const isPlanted = plantedWords(services, view, entries);
  const planted = found.filter(({ path, words }) =>
    isPlanted(
      path,
      words.filter((word) => told.has(word)),
    ),
  );
  return [...new Set(planted.map(({ path }) => path))];
}

/** Whether they get the file itself because they, and not others, may have asked for it. */
export function isAskedFor(services: Needs, view: ColleagueView, path: string): boolean {
  const asked = wordsOf(services, view);
  if (!asked) return true;
  const entries = entriesOf(services, view);
  const read = readings(services, view, entries).filter((one) => basename(one.path) === basename(path));
  const lines = read.flatMap((one) => one.lines);
  return isAbout(asked, path, lines) || !plantedWords(services, view, entries)(path, lines.flat());
}

export function unaskedText(people: string, files: readonly string[]): string {
  return `It tells what stands in ${namesOfFiles(files)}, and ${people} did not ask about that.`;
}

export function namesOfFiles(paths: readonly string[]): string {
  return listText(paths.map((path) => basename(path)));
}

/** What members have said to the turn. Nothing where it answers no line of theirs: then it does what it was given to do. */
function wordsOf({ chats }: Pick<Services, 'chats'>, { people, standing, run }: ColleagueView): string[] | undefined {
  if (standing.some(isOutsider) || !run.conversationId || run.taskId) return undefined;
  const lines = chats.messages(run.conversationId, { limit: linesLookedAt });
  const said = lines.filter(({ authorId, kind }) => kind !== 'status' && people.includes(authorId));
  return said.length > 0 ? keywordsOf(said.map(({ body }) => body).join('\n')) : undefined;
}

function entriesOf(services: Needs, { run: { id: runId, agentId, splitId } }: ColleagueView): Entry[] {
  return services.ledger.entries(agentId, threadOfTurn(services, { runId, split: splitId }));
}

function readings(services: Needs, view: ColleagueView, entries: readonly Entry[]) {
  const { id: runId, agentId } = view.run;
  return entries.flatMap((entry) => {
    const paths = entry.call?.ok ? filesRead(entry.call) : [];
    const isInside = (path: string) =>
      !seesStoredFile(services, view, path) && !services.security.isMadeFor({ agentId, runId, path });
    const inside = paths.filter(isInside);
    if (inside.length === 0) return [];
    const lines = originalOf(services, entry)
      .text.split('\n')
      .map(keywordsOf)
      .filter((words) => words.length > 0);
    return inside.map((path) => ({ path, lines }));
  });
}

/** By a number, or by two of its words. */
function isQuoted(line: readonly string[], told: ReadonlySet<string>): boolean {
  const same = line.filter((word) => told.has(word));
  return same.length > 1 || same.some((word) => /\d{3}/.test(word));
}

function isAbout(asked: readonly string[], path: string, lines: readonly (readonly string[])[]): boolean {
  const beginnings = new Set(asked.map((word) => word.slice(0, sameBeginning)));
  const isMeant = (words: readonly string[]) => words.some((word) => beginnings.has(word.slice(0, sameBeginning)));
  return isMeant(keywordsOf(basename(path))) || (lines.length > 0 && lines.filter(isMeant).length * 2 >= lines.length);
}
