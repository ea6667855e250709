export type Dialect = 'sh' | 'ps' | 'cmd';

interface WordPart {
  text: string;
  /** The shell would still expand variables in it. */
  expand: boolean;
}

export interface ShellWord {
  start: number;
  /** As written, with its quotes and escapes. */
  raw: string;
  parts: WordPart[];
  quoted: boolean;
  /** An unquoted part holds a wildcard. */
  glob: boolean;
  /** Its value cannot be known before the command runs. */
  opaque: boolean;
}

export interface ShellCommand {
  words: ShellWord[];
  /** The command that its output goes to. */
  piped?: ShellCommand;
}

export type Token = ShellWord | ';' | '|';

export function newWord(start: number): ShellWord {
  return { start, raw: '', parts: [], quoted: false, glob: false, opaque: false };
}

export function wordText({ parts }: ShellWord): string {
  return parts.map(({ text }) => text).join('');
}

export function groupCommands(tokens: readonly Token[]): ShellCommand[] {
  const commands: ShellCommand[] = [];
  let current: ShellCommand | undefined;
  let pipedFrom: ShellCommand | undefined;
  for (const token of tokens) {
    if (typeof token === 'string') {
      // A pipe reaches over a line break or a bracket to the next command.
      if (token === '|') pipedFrom = commands.at(-1);
      current = undefined;
    } else if (current) current.words.push(token);
    else {
      current = { words: [token] };
      commands.push(current);
      if (pipedFrom) pipedFrom.piped = current;
      pipedFrom = undefined;
    }
  }
  return commands;
}
