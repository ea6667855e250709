import { basename } from 'node:path';
import { pathsOf } from '../../../../machine/files/platform.ts';
import type { Dialect, ShellWord } from '../reading/shell-word.ts';
import type { Argument, CommandState } from './command-state.ts';
import { expandWord } from './expand-word.ts';
import { wordPath } from './targets.ts';

const removers = /^(?:rm|unlink|shred|truncate|rmdir|remove-item|ri|rd|del|erase)$/;
const writers = /^(?:tee|sponge|set-content|sc|out-file)$/;
/** They write to the last path that they name, or under the old names into that folder. */
const movers = /^(?:mv|cp|install|ln|rsync|move-item|mi|move|copy-item|cpi|copy)$/;
const outputs = /^(?:[\d*]?>\|?|&>)(?!>)/;

/** What a program removes, and what it writes over if something stands there. */
export function noteLost(
  state: CommandState,
  { program, words, args }: { program: string; words: readonly ShellWord[]; args: readonly Argument[] },
  dialect: Dialect,
): void {
  const { loses } = state.found;
  const note = (written: string | undefined, isRemoved = false) => {
    const path = wordPath(state, written);
    if (path) loses.push({ path, isRemoved });
  };
  for (const [at, word] of words.entries()) {
    if (!outputs.test(word.raw)) continue;
    const target = word.raw.replace(outputs, '') ? expandWord(word, state, dialect)?.replace(outputs, '') : undefined;
    const next = words[at + 1];
    note(target ?? (next && expandWord(next, state, dialect)));
  }
  const named = args.filter(({ text = '-' }) => !text.startsWith('-'));
  if (removers.test(program)) for (const { text } of named) note(text, true);
  else if (writers.test(program)) for (const { text } of named) note(text);
  else if (movers.test(program) && named.length > 1) {
    const target = named.pop()?.text;
    note(target, program === 'rsync');
    const { join } = pathsOf(state.facts.platform);
    for (const { text = '' } of named) note(target && join(target, basename(text)));
  }
}
