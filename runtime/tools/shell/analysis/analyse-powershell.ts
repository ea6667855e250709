import { programName } from '../reading/programs.ts';
import { type ShellCommand, type ShellWord, wordText } from '../reading/shell-word.ts';
import { splitPowerShell } from '../reading/split-powershell.ts';
import type { Argument, CommandState } from './command-state.ts';
import { argumentsOf, expandWord } from './expand-word.ts';
import { noteLost } from './note-lost.ts';
import { analyseProgram } from './other-programs.ts';
import { orHere } from './search-roots.ts';
import { noteDeletes, noteSearchRoots, wordPath } from './targets.ts';

const removers = ['remove-item', 'rm', 'ri', 'rmdir', 'rd', 'del', 'erase'];
const listers = ['get-childitem', 'gci', 'ls', 'dir'];
const itemGetters = ['get-item', 'gi'];
const locationSetters = ['set-location', 'sl', 'cd', 'chdir', 'push-location', 'pushd'];
/** Each lister of a long pipeline looks for its remover among all that follow. */
const effortOfProgram = 30;
const takesValue =
  /^(fi(lter)?|inc(lude)?|exc(lude)?|depth|attributes|credential|stream|ea|erroraction|ev|errorvariable)$/;

export function analysePowerShell(text: string, state: CommandState): void {
  for (const command of splitPowerShell(text)) {
    if (noteAssignment(command.words, state)) continue;
    const [first, ...args] = argumentsOf(command.words, state, 'ps');
    const program = programName(first?.text ?? '');
    const { paths, has } = readParameters(args);
    noteLost(state, { program, words: command.words, args: paths }, 'ps');
    if (locationSetters.includes(program)) state.cwd = wordPath(state, paths[0]?.text);
    else if (program === 'pop-location' || program === 'popd') state.cwd = undefined;
    else if (removers.includes(program)) {
      if (has('recurse') && !has('whatif', 2)) noteDeletes(state, 'Remove-Item -Recurse', paths);
    } else if (listers.includes(program) || itemGetters.includes(program)) {
      const lists = listers.includes(program);
      const remover = removerAfter(command, state);
      if (remover && (remover.has('recurse') || has('recurse')))
        noteDeletes(state, 'Remove-Item -Recurse', orHere(paths), lists);
      if (lists && has('recurse')) noteSearchRoots(state, orHere(paths), has('force', 2) || has('hidden'));
    } else analyseProgram(state, first, args);
  }
}

/** `$name = value`, with or without the blanks. Only a quoted text or another variable is a value that can be known. */
function noteAssignment(words: ShellWord[], state: CommandState): boolean {
  const [, name, written = ''] = /^\$([\w:]+)\s*=\s*(.*)/s.exec(words.map(({ raw }) => raw).join(' ')) ?? [];
  if (!name) return false;
  const [value, ...more] = splitPowerShell(written)[0]?.words ?? [];
  const isPlain = value && more.length === 0 && /^['"$]/.test(value.raw);
  state.variables.set(name.toLowerCase(), isPlain ? expandWord(value, state, 'ps') : undefined);
  if (!isPlain) state.nested(written, 'ps');
  return true;
}

/** A parameter may be shortened to any beginning of its name. */
function readParameters(args: readonly Argument[]) {
  const names: string[] = [];
  const paths: Argument[] = [];
  const rest = [...args];
  for (let argument = rest.shift(); argument; argument = rest.shift()) {
    const [, written, value] = (!argument.quoted && /^-(\w+)(?::(.*))?$/.exec(argument.text ?? '')) || [];
    const name = written?.toLowerCase();
    if (!name) paths.push(argument);
    else if (value && /^(path|literalpath|lp)$/.test(name)) paths.push({ ...argument, text: value });
    else if (takesValue.test(name) && !value) rest.shift();
    else if (value !== 'false') names.push(name === 'rf' || name === 'fr' ? 'recurse' : name);
  }
  const has = (parameter: string, minLength = 1) =>
    names.some((name) => name.length >= minLength && parameter.startsWith(name));
  return { paths, has };
}

function removerAfter({ piped }: ShellCommand, state: CommandState): ReturnType<typeof readParameters> | undefined {
  for (let next = piped; next; next = next.piped) {
    state.spend(effortOfProgram);
    const [first, ...words] = next.words;
    if (!first || !removers.includes(programName(wordText(first)))) continue;
    const remover = readParameters(argumentsOf(words, state, 'ps'));
    return remover.has('whatif', 2) ? undefined : remover;
  }
  return undefined;
}
