import { envValue } from '../../../../machine/files/platform.ts';
import { programName } from '../reading/programs.ts';
import { splitCmd } from '../reading/split-cmd.ts';
import { type Argument, type CommandState, currentFolder, textsOf } from './command-state.ts';
import { argumentsOf } from './expand-word.ts';
import { analyseProgram } from './other-programs.ts';
import { orHere } from './search-roots.ts';
import { noteDeletes, noteSearchRoots, wordPath } from './targets.ts';

interface ForLoop {
  variable?: string;
  /** What the variable stands for; nothing when that cannot be known. */
  items?: Argument[];
  /** The folder that `for /r` walks. */
  root?: Argument;
  collecting: boolean;
}

const gluedSwitch = /^(@?(?:rd|rmdir|del|erase|cmd|cd|chdir|pushd|pwsh|powershell|if|for))(\/.*)$/i;
const switches = /^(?:\/[a-z](?::[^/]*)?)+$/i;

export function analyseCmd(text: string, state: CommandState): void {
  let loop: ForLoop | undefined;
  const variable = (name: string) => {
    const value = envValue(state.facts.env, name, 'win32');
    state.spend(value?.length ?? 0);
    return value;
  };
  for (const { words } of splitCmd(text, variable)) {
    let args = argumentsOf(words, state, 'cmd').flatMap(unglued);
    if (loop?.collecting) {
      loop.collecting = args[0]?.text?.toLowerCase() !== 'do';
      if (loop.collecting) loop.items?.push(...args);
      args = loop.collecting ? [] : args.slice(1);
    }
    const [{ text: started = '', ...word } = currentFolder, ...rest] = withoutCondition(args);
    const first = { ...word, text: started.replace(/^@/, '') };
    const program = programName(first.text);
    const operands = rest.filter(({ text = '' }) => !switches.test(text)).flatMap((one) => loopItems(loop, one, state));
    const isRecursive = textsOf(rest).some((word) => word.toLowerCase() === '/s');
    if (program === 'for') loop = forLoopHeader(rest);
    else if (['cd', 'chdir', 'pushd'].includes(program))
      state.cwd = wordPath(state, textsOf(operands).join(' ') || '.');
    else if (['rd', 'rmdir'].includes(program) && isRecursive) noteDeletes(state, 'rd /s', operands);
    else if (['del', 'erase'].includes(program) && (isRecursive || loop?.root))
      noteDeletes(state, 'del /s', operands, true);
    else if (program === 'dir' && isRecursive) noteSearchRoots(state, orHere(operands), true);
    else analyseProgram(state, first, rest);
  }
}

/** "rd/s/q" is "rd /s /q". */
function unglued(argument: Argument): Argument[] {
  const text = argument.text ?? '';
  const [, command, glued = text] = gluedSwitch.exec(text) ?? [];
  if (argument.quoted || !switches.test(glued)) return [argument];
  return [...(command ? [command] : []), ...glued.split(/(?=\/)/)].map((piece) => ({ ...argument, text: piece }));
}

/** The command itself, after any number of "call", "else" and "if [/i] [not] this [equ] that". */
function withoutCondition(args: Argument[]): Argument[] {
  const textAt = (index: number) => args[index]?.text ?? '';
  for (let at = 0; ; ) {
    if (/^(call|else)$/i.test(textAt(at))) at++;
    else if (/^@?if$/i.test(textAt(at))) {
      const options = [at + 1, at + 2].filter((index) => /^(not|\/i)$/i.test(textAt(index)));
      const compared = at + 1 + options.length;
      const isComparison = /^(equ|neq|lss|leq|gtr|geq)$/i.test(textAt(compared + 1));
      at = compared + (isComparison ? 3 : 2);
    } else return args.slice(at);
  }
}

function forLoopHeader(args: Argument[]): ForLoop {
  const texts = textsOf(args);
  const kindAt = texts.findIndex((text) => /^\/[drlf]$/i.test(text));
  const kind = texts[kindAt]?.toLowerCase();
  const variableAt = texts.findIndex((text) => text.startsWith('%'));
  const root = kind === '/r' ? (variableAt > kindAt + 1 ? args[kindAt + 1] : currentFolder) : undefined;
  return {
    variable: texts[variableAt]?.at(-1),
    items: kind === '/f' || kind === '/l' ? undefined : [],
    root,
    collecting: true,
  };
}

/** The argument itself, unless it is the loop's variable. */
function loopItems(loop: ForLoop | undefined, argument: Argument, { spend }: CommandState): Argument[] {
  const variable = /^%%?(?:~[a-z]*)?(.)$/i.exec(argument.text ?? '')?.[1];
  if (!variable || variable !== loop?.variable) return [argument];
  spend(loop.items?.length ?? 0);
  return loop.root ? [{ ...loop.root, glob: true }] : (loop.items ?? []);
}
