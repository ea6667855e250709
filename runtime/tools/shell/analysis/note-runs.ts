import { programName } from '../reading/programs.ts';
import { type Argument, type CommandState, textsOf } from './command-state.ts';
import { wordPath } from './targets.ts';

const interpreters =
  /^(?:(?:ba|z|da|k|fi)?sh|source|\.|python[\d.]*|node|deno|bun|tsx|ruby|perl|php|lua|rscript|pwsh|powershell)$/;

/** Linux opens no longer path. Whole programs stand here, too, and to look for one with thousands of slashes takes seconds. */
const maxPathChars = 4096;

/** The files that a program runs by name, and the folder in which it does. */
export function noteRuns(state: CommandState, program: Argument | undefined, args: readonly Argument[]): void {
  const words = textsOf([...(program ? [program] : []), ...args]);
  // It may be started by another one: "timeout 60 python report.py".
  const interpreter = words.findIndex((word) => interpreters.test(programName(word)));
  const scripts = interpreter < 0 ? [] : scriptsAmong(words.slice(interpreter + 1));
  const named = [words[0] ?? '', ...scripts].filter((path, at) => at > 0 || /[\\/]/.test(path));
  for (const path of ['.', ...named]) {
    const found = path.length <= maxPathChars ? wordPath(state, path) : undefined;
    if (found) state.found.runs.push(found);
  }
}

/** What follows an option may be its value, or the script. What follows the script is for that one to read. */
function scriptsAmong(args: readonly string[]): string[] {
  const isOption = (arg = '') => arg.startsWith('-');
  const script = args.findIndex((arg, at) => arg && !isOption(arg) && !isOption(args[at - 1]));
  return args.slice(0, script < 0 ? undefined : script + 1).flatMap((arg, at) => {
    if (!arg || isOption(arg)) return [];
    return args[at - 1] === '-m' ? `${arg.replaceAll('.', '/')}.py` : arg;
  });
}
