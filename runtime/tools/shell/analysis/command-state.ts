import type { Environment } from '../../../outside/addresses.ts';
import type { Dialect } from '../reading/shell-word.ts';

export interface CommandFacts {
  platform: NodeJS.Platform;
  cwd: string;
  env: Environment;
  home: string;
  exists?(path: string): boolean;
}

export interface DeleteTarget {
  target: string;
  /** What lies inside is meant, not the folder itself. */
  contents: boolean;
  command: string;
  /** It is one of several targets of its command. */
  several: boolean;
  /** A warning that it looks like the first piece of an unquoted path with spaces. */
  split?: string;
}

export interface SearchRoot {
  dir: string;
  /** Hidden entries are read too. */
  hidden: boolean;
}

export interface CommandAnalysis {
  deletes: DeleteTarget[];
  searches: SearchRoot[];
  /** Files that it runs by name, and the folders in which it runs anything. */
  runs: string[];
  /** What it removes, and what it may write over. */
  loses: { path: string; isRemoved: boolean }[];
}

/** What is known at one point of a command text. */
export interface CommandState {
  facts: CommandFacts;
  found: CommandAnalysis;
  /** Called before each step whose size the command's own text does not bound. */
  spend(effort: number): void;
  /** Nothing after a change to a folder that cannot be known. */
  cwd: string | undefined;
  /** Those the command has set; nothing for a value that cannot be known. */
  variables: Map<string, string | undefined>;
  /** Reads the text that a nested shell is given. */
  nested(text: string | undefined, dialect: Dialect): void;
}

/** A word after expansion. */
export interface Argument {
  /** Nothing when it cannot be known. */
  text: string | undefined;
  glob: boolean;
  quoted: boolean;
}

export const currentFolder: Argument = { text: '.', glob: false, quoted: false };

export function textsOf(args: readonly Argument[]): string[] {
  return args.map(({ text }) => text ?? '');
}
