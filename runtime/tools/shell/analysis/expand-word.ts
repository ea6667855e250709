import { envValue } from '../../../../machine/files/platform.ts';
import type { Dialect, ShellWord } from '../reading/shell-word.ts';
import type { Argument, CommandState } from './command-state.ts';

const variables = {
  sh: /\$(?:\{([^}]{0,200})\}|([A-Za-z_]\w*)|(?=.))/gs,
  ps: /\$(?:\{([^}]{0,200})\}|((?:[A-Za-z]+:)?[A-Za-z_]\w*)|(?=.))/gs,
};

/** One unknown piece makes the whole word unknown: a guess could take a dangerous target for a harmless one. */
export function expandWord({ parts, opaque }: ShellWord, state: CommandState, dialect: Dialect): string | undefined {
  let isKnown = !opaque;
  const pieces = parts.map(({ text, expand }, index) => {
    if (!expand || dialect === 'cmd') return text;
    if (dialect === 'sh' && index === 0 && text === '~') return state.facts.home;
    return text.replace(variables[dialect], (_, braced?: string, plain?: string) => {
      const name = braced ?? plain ?? '';
      const value = dialect === 'sh' ? shellVariable(name, state) : powerShellVariable(name, state);
      isKnown &&= value !== undefined;
      state.spend(value?.length ?? 0);
      return value ?? '';
    });
  });
  return isKnown ? pieces.join('') : undefined;
}

/** The words of a command, expanded and without its redirections. */
export function argumentsOf(words: readonly ShellWord[], state: CommandState, dialect: Dialect): Argument[] {
  const isRedirection = ({ raw }: ShellWord) => /^(?:[\d*]?[<>]|&>)/.test(raw);
  const isBare = (word?: ShellWord) => word !== undefined && /^(?:[\d*]?(?:>>?|<)|&>|<<<)$/.test(word.raw);
  return words
    .filter((word, index) => !isRedirection(word) && !isBare(words[index - 1]))
    .map((word) => {
      const text = expandWord(word, state, dialect);
      // On Windows the programs expand wildcards, so quotes do not stop them.
      const glob = word.glob || (dialect !== 'sh' && /\*/.test(text ?? ''));
      return { text, glob, quoted: word.quoted };
    });
}

function shellVariable(name: string, { facts, cwd, variables: set }: CommandState): string | undefined {
  if (!/^[A-Za-z_]\w*$/.test(name)) return undefined;
  if (set.has(name)) return set.get(name);
  if (name === 'PWD') return cwd;
  return envValue(facts.env, name, facts.platform) ?? (name === 'HOME' ? facts.home : undefined);
}

function powerShellVariable(written: string, { facts, cwd, variables: set }: CommandState): string | undefined {
  const name = written.toLowerCase();
  if (set.has(name)) return set.get(name);
  if (name.startsWith('env:')) return envValue(facts.env, written.slice('env:'.length), facts.platform);
  if (name === 'true' || name === 'false') return name;
  if (name === 'home') return facts.home;
  return name === 'pwd' ? cwd : undefined;
}
