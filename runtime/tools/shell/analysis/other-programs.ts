import { dialectOf, nestedCommandIndex, programName } from '../reading/programs.ts';
import { type Argument, type CommandState, textsOf } from './command-state.ts';
import { noteRuns } from './note-runs.ts';
import { noteSearch } from './search-roots.ts';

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
