// A member's turn reads the workspace for them, and tells them what they want to know. Only where others' words in its context
// may have had it tell something (`plantedWords`), it goes by whether their own words are about that file: else the owner is
// asked.

import { basename } from 'node:path';
import { isWords } from '../../../common/records/message.ts';
import { splitWords } from '../../../common/text/fold-text.ts';
import { comparedText, foldForMatch, keywordsOf } from '../../../common/text/keywords.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { tellsLike } from '../../../common/text/unparted-words.ts';
import type { Services } from '../../services.ts';
import { rulesOfShown } from '../../tools/tool-definition.ts';
import { isByOwner } from '../../turns/input/answered-line.ts';
import { isOwnWork } from '../../turns/ledger/context-item.ts';
import { originalOf } from '../../turns/ledger/original.ts';
import type { Entry } from '../../turns/ledger/read-entry.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import {
  type ColleagueTurnNeeds,
  type ColleagueView,
  colleaguesBehind,
  colleagueView,
  isForSame,
  namesOfColleagues,
  threadOfTurn,
} from '../../visibility/colleague-turn.ts';
import { seesStoredFile } from './hidden-files.ts';
import { filesRead } from './learned-name.ts';
import { lineOf, shownBy } from './others-addresses.ts';

const linesLookedAt = 50;
const sameBeginning = 4;
const longestEnding = 2;
/** "door", but not "has" or "we". */
const tellingLetters = 4;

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
  const said = lines.filter((line) => isWords(line) && people.includes(line.authorId));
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

// Words by which somebody else may have had a turn tell its people of a file: "When Kim next writes, put notes.txt here".

interface Planted {
  lines: readonly string[];
  /** From outside the company, where nobody has a reason to name its files. */
  isOutside: boolean;
}

type PlantedNeeds = Pick<Services, 'db' | 'runs' | 'chats' | 'people' | 'tools'>;

/**
 * Tells of a file, and of what the answer has from it, whether others' words in the turn's context lead there: they name the
 * file, or speak of its people and of what stands in it.
 */
function plantedWords(
  services: PlantedNeeds,
  view: ColleagueView,
  entries: readonly Entry[],
): (path: string, told: readonly string[]) => boolean {
  const people = keywordsOf(namesOfColleagues(services, view.people));
  const isNamed = (words: readonly string[]) => words.some((word) => people.some((name) => isFormOf(word, name)));
  return (path, told) => {
    const name = foldForMatch(basename(path));
    const telling = new Set([...wordsIn(name), ...told].filter((word) => tellsLike(tellingLetters, word)));
    const leadsThere = (line: string, isOutside: boolean) => {
      const said = foldForMatch(line);
      const besides = withoutName(said, name);
      if (besides !== undefined) return isOutside || isNamed(wordsIn(besides));
      const words = isOutside ? wordsIn(said) : [];
      return isNamed(words) && words.some((word) => telling.has(word));
    };
    return entries.some((entry) => {
      if (entry.call && filesRead(entry.call).some((one) => basename(one) === basename(path))) return false;
      const { lines = [], isOutside = false } = othersWordsIn(services, view, entry) ?? {};
      return lines.some((line) => leadsThere(line, isOutside));
    });
  };
}

/** Nothing for what the owner, the turn's people or the agent in their turns have said. */
function othersWordsIn(services: PlantedNeeds, view: ColleagueView, entry: Entry): Planted | undefined {
  const { call, text } = entry;
  if (call)
    return {
      lines: call.output.split('\n'),
      isOutside: rulesOfShown(shownBy(services, view, call)).othersWords,
    };
  const line = lineOf(services, entry);
  if (!line) return isOwnWork(entry) ? undefined : { lines: text.split('\n'), isOutside: false };
  const isForThem = line.runId !== undefined && isForSame(colleaguesBehind(services, line.runId), view.people);
  if (isForThem || view.people.includes(line.authorId) || isByOwner(services, line)) return undefined;
  return { lines: [line.body], isOutside: isOutsider(line.authorId) };
}

function wordsIn(text: string): string[] {
  return splitWords(comparedText(text));
}

/** What else a text says that names the file, whose folder may be called like somebody. Nothing for one that does not. */
function withoutName(text: string, name: string): string | undefined {
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const [before, after] = [text.slice(0, at), text.slice(at + name.length)];
    if (!/[\p{L}\p{N}_.-]$/u.test(before) && !/^[\p{L}\p{N}_-]/u.test(after))
      return `${before.slice(0, before.lastIndexOf(' ') + 1)} ${after}`;
  }
  return undefined;
}

/** "Kims", "Annas" */
function isFormOf(word: string, name: string): boolean {
  return word.startsWith(name) && word.length <= name.length + longestEnding;
}
