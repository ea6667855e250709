// Words by which somebody else may have had a turn tell its people of a file: "When Kim next writes, put notes.txt here".
import { basename } from 'node:path';
import { splitWords } from '../../../common/text/fold-text.ts';
import { comparedText, foldForMatch, keywordsOf } from '../../../common/text/keywords.ts';
import { tellsLike } from '../../../common/text/unparted-words.ts';
import type { Services } from '../../services.ts';
import { isByOwner } from '../../turns/input/answered-line.ts';
import { isOwnWork } from '../../turns/ledger/context-item.ts';
import type { Entry } from '../../turns/ledger/read-entry.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { type ColleagueView, colleaguesBehind, isForSame, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { filesRead } from './learned-name.ts';
import { lineOf, shownBy } from './others-addresses.ts';

interface Planted {
  lines: readonly string[];
  /** From outside the company, where nobody has a reason to name its files. */
  isOutside: boolean;
}

type Needs = Pick<Services, 'db' | 'runs' | 'chats' | 'people' | 'tools'>;

const longestEnding = 2;
/** "door", but not "has" or "we". */
const tellingLetters = 4;

/**
 * Tells of a file, and of what the answer has from it, whether others' words in the turn's context lead there: they name the
 * file, or speak of its people and of what stands in it.
 */
export function plantedWords(
  services: Needs,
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
function othersWordsIn(services: Needs, view: ColleagueView, entry: Entry): Planted | undefined {
  const { call, text } = entry;
  if (call)
    return {
      lines: call.output.split('\n'),
      isOutside: !['theirs', 'inside'].includes(shownBy(services, view, call)),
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
