import { dialectOf, nestedCommandIndex, programName } from '../reading/programs.ts';
import { type Argument, type CommandState, textsOf } from './command-state.ts';
import { noteSearch } from './search-roots.ts';
import { wordPath } from './targets.ts';

const interpreters =
  /^(?:(?:ba|z|da|k|fi)?sh|source|\.|python[\d.]*|node|deno|bun|tsx|ruby|perl|php|lua|rscript|pwsh|powershell)$/;

/** Linux opens no longer path. Whole programs stand here, too, and to look for one with thousands of slashes takes seconds. */
const maxPathChars = 4096;

/** Programs that mean the same whichever shell starts them: searches, and further shells. */
export function analyseProgram(state: CommandState, first: Argument | undefined, args: readonly Argument[]): void {
  const program = programName(first?.text ?? '');
  noteRuns(state, first, args);
  const dialect = dialectOf(program);
  if (dialect)
    state.nested(
      dialect === 'ps' ? powerShellText(args) : dialect === 'cmd' ? cmdCommandLine(args) : shellText(args),
      dialect,
    );
  else noteSearch(state, program, args);
}

function shellText(args: readonly Argument[]): string | undefined {
  return args[nestedCommandIndex('sh', textsOf(args))]?.text;
}

function powerShellText(args: readonly Argument[]): string | undefined {
  const encoded = textsOf(args).findIndex((text) => /^-(e|ec|enc\w*)$/i.test(text));
  if (encoded >= 0) return Buffer.from(args[encoded + 1]?.text ?? '', 'base64').toString('utf16le');
  const from = nestedCommandIndex('ps', textsOf(args));
  // Windows PowerShell takes its first plain argument for a command, too.
  const rest = args.slice(from < 0 ? textsOf(args).findIndex((text) => !text.startsWith('-')) : from);
  return rest.length === 1 ? rest[0]?.text : commandLine(rest);
}

function cmdCommandLine(args: readonly Argument[]): string | undefined {
  const from = nestedCommandIndex('cmd', textsOf(args));
  return from < 0 ? undefined : commandLine(args.slice(from))?.replace(/^"(.*)"/s, '$1');
}

function commandLine(args: readonly Argument[]): string | undefined {
  if (args.some(({ text }) => text === undefined)) return undefined;
  return textsOf(args)
    .map((text) => (/\s/.test(text) ? `"${text}"` : text))
    .join(' ');
}

/** The files that a program runs by name, and the folder in which it does. */
function noteRuns(state: CommandState, program: Argument | undefined, args: readonly Argument[]): void {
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
