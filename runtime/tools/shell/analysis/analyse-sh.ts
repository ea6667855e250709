import { posixProgramIndex, programName } from '../reading/programs.ts';
import { type ShellWord, wordText } from '../reading/shell-word.ts';
import { splitBash } from '../reading/split-bash.ts';
import { type Argument, type CommandState, textsOf } from './command-state.ts';
import { argumentsOf, expandWord } from './expand-word.ts';
import { noteLost, noteRemoved } from './note-lost.ts';
import { analyseProgram } from './other-programs.ts';
import { findRoots, readOptions } from './search-roots.ts';
import { noteDeletes, noteSearchRoots, wordPath } from './targets.ts';

export function analyseSh(text: string, state: CommandState): void {
  for (const { words, piped } of splitBash(text)) {
    const index = posixProgramIndex(words.map(wordText));
    const [first, ...args] = index < 0 ? [] : argumentsOf(words.slice(index), state, 'sh');
    const program = programName(first?.text ?? '');
    noteLost(state, { program, words, args }, 'sh');
    if (index < 0 || ['export', 'local', 'declare', 'readonly'].includes(program)) noteAssignments(words, state);
    else if (program === 'for' || program === 'read')
      for (const name of textsOf(args)) state.variables.set(name, undefined);
    else if (program === 'cd' || program === 'pushd') changeFolder(args, state);
    else if (program === 'popd') state.cwd = undefined;
    else if (program === 'eval') state.nested(textsOf(args).join(' '), 'sh');
    else if (program === 'rm') noteRm(args, state);
    else if (program === 'find') noteFind(args, piped?.words.map(wordText) ?? [], state);
    else analyseProgram(state, first, args);
  }
}

function noteAssignments(words: ShellWord[], state: CommandState): void {
  for (const word of words) {
    const name = /^([A-Za-z_]\w*)=/.exec(word.raw)?.[1];
    if (name) state.variables.set(name, expandWord(word, state, 'sh')?.slice(name.length + 1));
  }
}

function changeFolder(args: Argument[], state: CommandState): void {
  const [folder] = readOptions(args).operands;
  if (!folder) state.cwd = state.facts.home;
  else state.cwd = folder.text === '-' || folder.glob ? undefined : wordPath(state, folder.text);
}

function noteRm(args: Argument[], state: CommandState): void {
  const { options, operands } = readOptions(args);
  if (options.some((option) => ['r', 'R', 'recursive'].includes(option))) noteDeletes(state, 'rm -r', operands);
}

function noteFind(args: Argument[], pipedInto: string[], state: CommandState): void {
  const texts = textsOf(args);
  const runsRm = texts.some(
    (text, index) => /^-exec(dir)?$/.test(text) && programName(texts[index + 1] ?? '') === 'rm',
  );
  const feedsRm = pipedInto[0] === 'xargs' && pipedInto.some((word) => programName(word) === 'rm');
  if (texts.includes('-delete') || runsRm || feedsRm) {
    noteDeletes(state, 'find -delete', findRoots(args), true);
    noteRemoved(state, findRoots(args));
  }
  noteSearchRoots(state, findRoots(args), true);
}
