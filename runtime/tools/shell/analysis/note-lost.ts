import { basename } from 'node:path';
import { pathsOf } from '../../../../machine/files/platform.ts';
import type { Dialect, ShellWord } from '../reading/shell-word.ts';
import { type Argument, type CommandState, textsOf } from './command-state.ts';
import { expandWord } from './expand-word.ts';
import { wordPath } from './targets.ts';

const removers = /^(?:rm|unlink|shred|truncate|rmdir|remove-item|ri|rd|del|erase)$/;
const writers = /^(?:tee|sponge|set-content|sc|out-file)$/;
/** They write to the last path that they name, or under the old names into that folder. */
const movers = /^(?:mv|cp|install|ln|rsync|move-item|mi|move|copy-item|cpi|copy)$/;
/** The next word is where they put things, or the rest of this one. */
const targetOptions = /^(?:-t|--target-directory(?:=|$))/;
const outputOptions = /^(?:-\w*[oO]|--output(?:-document)?)$|^(?:--output(?:-document)?|of)=/;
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
  const texts = textsOf(args);
  const given = (option: RegExp) => {
    const at = texts.findIndex((text) => option.test(text));
    return at < 0 ? undefined : (/=(.+)$/s.exec(texts[at] ?? '')?.[1] ?? texts[at + 1]);
  };
  note(given(outputOptions));
  if (removers.test(program)) noteRemoved(state, named);
  else if (writers.test(program)) for (const { text } of named) note(text);
  else if (movers.test(program) && named.length > 1) {
    const target = given(targetOptions) ?? named.pop()?.text;
    note(target, program === 'rsync');
    const { join } = pathsOf(state.facts.platform);
    for (const { text = '' } of named) note(target && join(target, basename(text)));
  }
}

export function noteRemoved(state: CommandState, targets: readonly Argument[]): void {
  for (const { text } of targets) {
    const path = wordPath(state, text);
    if (path) state.found.loses.push({ path, isRemoved: true });
  }
}
