import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { tryParseUrl, urlHost } from '../../../../common/web-hosts.ts';
import type { CommandFacts, CommandState } from '../analysis/command-state.ts';
import { countEffort } from '../analysis/command-too-large.ts';
import { expandWord } from '../analysis/expand-word.ts';
import { wordPath } from '../analysis/targets.ts';
import { type ShellWord, wordText } from '../reading/shell-word.ts';
import { splitBash } from '../reading/split-bash.ts';
import { assignedValue, madePiece, withMadePieces } from './made-names.ts';

/** What happens to one file or folder. */
export interface FileStep {
  verb: 'copy' | 'delete' | 'download' | 'list' | 'make' | 'move' | 'read';
  /** A whole path, or the site that it comes from. */
  from: string;
  /** `madePiece` stands for what only the run itself tells of it. */
  to?: string;
  /** What stands there is kept. */
  keeps?: boolean;
}

const verbs: Record<string, FileStep['verb']> = {
  mv: 'move',
  cp: 'copy',
  rm: 'delete',
  rmdir: 'delete',
  mkdir: 'make',
  ls: 'list',
  stat: 'list',
  du: 'list',
  find: 'list',
  cat: 'read',
  head: 'read',
  tail: 'read',
  wc: 'read',
  md5sum: 'read',
  sha256sum: 'read',
  cmp: 'read',
  diff: 'read',
};
/** What they get through a pipe they only show: the words that each takes besides its options. */
const filters: Record<string, number> = { head: 0, tail: 0, wc: 0, sort: 0, uniq: 0, cut: 0, grep: 1, tr: 2 };
const plainOptions = /^(?:-[finruvaRp]+|--(?:no-clobber|verbose|force|recursive|parents|archive))$/;
const controls = 'if then else fi do done while until for ! { }'.split(' ');
const harmless = ['echo', 'true', 'test', '[', 'pwd'];
const acts = /^-(?:exec|ok|delete|fprint|fls)/;
/** `wc --files0-from=notes.txt` and `md5sum -c notes.txt` tell what stands in a file that is none of their words. */
const readsList = /^--?[\w-]*(?:from|file|newer)|^--check/;

/**
 * Each file that a POSIX command touches, when all of its parts are known ones: nothing for any other command, or the person
 * would read of the half that is plain.
 */
export function fileSteps(command: string, facts: CommandFacts): FileStep[] | undefined {
  const spend = countEffort();
  const found = { deletes: [], searches: [], runs: [] };
  const state: CommandState = { facts, found, spend, cwd: facts.cwd, variables: new Map(), nested() {} };
  const loops = new Map<string, string[]>();
  // Silenced messages change nothing.
  const text = withMadePieces(command).replace(/(?<=\s)(?:[12&]?>\s?\/dev\/null|2>&1)(?=\s|;|$)/g, '');
  if (/`|\$\(|[<>]/.test(text)) return undefined;

  const pathsOf = (word: ShellWord): string[] | undefined => {
    const [, name = ''] = /^"?\$\{?(\w+)\}?"?$/.exec(word.raw) ?? [];
    const path = wordPath(state, expandWord(word, state, 'sh'));
    if (/(?<!\$)\{/.test(word.raw)) return undefined;
    return loops.get(name) ?? (path ? (word.glob ? matches(path) : [path]) : undefined);
  };

  const steps: FileStep[] = [];
  const commands = splitBash(text);
  const fed = new Set(commands.map(({ piped }) => piped));
  for (const each of commands) {
    const { words } = each;
    const start = words.findIndex((word) => !controls.includes(wordText(word)));
    const [first, ...args] = start < 0 ? [] : words.slice(start);
    if (!first) continue;
    if (harmless.includes(first.raw)) {
      // `echo ~/*` lists the folder.
      steps.push(...args.filter(({ glob }) => glob).flatMap((word) => stepsOf('ls', [word]) ?? []));
      continue;
    }
    const isLoop = start > 0 && wordText(words[start - 1] as ShellWord) === 'for';
    const program = first.raw;
    if (isLoop) {
      const items = args.slice(1).map(pathsOf);
      if (args[0]?.raw !== 'in' || !items.every((one) => one !== undefined)) return undefined;
      loops.set(program, items.flat());
      const areNames = args.slice(1).every(({ raw }) => !/[/$~]|^["']?\./.test(raw));
      state.variables.set(program, areNames ? madePiece : undefined);
    } else if (/^[a-z]\w*=/.test(program) && args.length === 0) {
      const name = program.replace(/=.*/s, '');
      spend(text.length);
      const value = expandWord(first, state, 'sh')?.slice(name.length + 1);
      state.variables.set(name, assignedValue(text, name, value));
    } else if (fed.has(each) && isFilter(program, args)) {
      // It shows less of what was told already.
    } else if (program === 'cd') {
      const folder = args.length === 1 ? pathsOf(args[0] as ShellWord)?.[0] : undefined;
      if (!folder) return undefined;
      state.cwd = folder;
    } else {
      const more = program === 'curl' || program === 'wget' ? download(program, args, state) : stepsOf(program, args);
      if (!more) return undefined;
      steps.push(...more);
    }
  }
  return steps;

  function stepsOf(program: string, args: readonly ShellWord[]): FileStep[] | undefined {
    const verb = verbs[program];
    if (!verb) return undefined;
    if (verb === 'list' || verb === 'read') return looksOf(verb, program, args);
    const options = args.filter(({ raw }) => raw.startsWith('-'));
    const operands = args.filter(({ raw }) => !raw.startsWith('-'));
    if (!options.every(({ raw }) => raw === '--' || plainOptions.test(raw))) return undefined;
    const target = verb === 'move' || verb === 'copy' ? operands.pop() : undefined;
    const all = allOf(operands, verb === 'make');
    if (!all?.length) return undefined;
    if (!target) return all.map((from) => ({ verb, from }));
    const to = pathsOf(target)?.[0];
    if (!to) return undefined;
    const keeps = options.some(({ raw }) => /^-\w*n|^--no-clobber/.test(raw));
    const areMany = operands.length > 1 || (operands[0]?.glob && all.length > 1);
    const isMade = steps.some((step) => step.verb === 'make' && step.from === to);
    const isInto = areMany || isMade || /\/["']?$/.test(target.raw) || isFolder(to);
    return all.map((from) => ({ verb, from, to: isInto ? join(to, basename(from)) : to, keeps }));
  }

  /** Their options change nothing, but for those of `find` that act on what it finds. */
  function looksOf(verb: 'list' | 'read', program: string, args: readonly ShellWord[]): FileStep[] | undefined {
    const isOther = ({ raw }: ShellWord) =>
      acts.test(raw) || readsList.test(raw) || (program.endsWith('sum') && /^-\w*c/.test(raw));
    if (args.some(isOther)) return undefined;
    const words = args.filter(({ raw }) => !/^-[LHP]$/.test(raw));
    const end = program === 'find' ? words.findIndex(({ raw }) => /^[-(!\\]/.test(raw)) : -1;
    const all = allOf(operandsOf(program, end < 0 ? words : words.slice(0, end)));
    if (verb === 'read') return all?.length ? all.map((from) => ({ verb, from })) : undefined;
    const folders = all?.map((path) => (isFolder(path) ? path : dirname(path)));
    return folders && [...new Set(folders.length > 0 ? folders : [state.cwd ?? ''])].map((from) => ({ verb, from }));
  }

  /** Of what is there, the whole names are known. */
  function allOf(operands: readonly ShellWord[], mayBeMade = false): string[] | undefined {
    const paths = operands.map(pathsOf);
    const isKnown = (path: string) => mayBeMade || !path.includes(madePiece);
    return paths.every((one) => one?.every(isKnown)) ? paths.flatMap((one) => one ?? []) : undefined;
  }
}

/** Without options and their values: `head -n 20 notes.txt`. */
function operandsOf(program: string, args: readonly ShellWord[]): ShellWord[] {
  const isValue = ({ raw }: ShellWord, at: number) =>
    /^-[nckd]$/.test(args[at - 1]?.raw ?? '') && (program === 'stat' || /^\+?\d+$/.test(raw));
  return args.filter((word, at) => !word.raw.startsWith('-') && !isValue(word, at));
}

/** `sort -o` writes a file, and `grep -r` reads others. */
function isFilter(program: string, args: readonly ShellWord[]): boolean {
  const most = filters[program];
  const isMore = program === 'grep' ? /^-(?![ivcwnxEF]+$)/ : /^-(?:-|.*o)/;
  const isPlain = !args.some(({ raw }) => isMore.test(raw));
  return most !== undefined && isPlain && operandsOf(program, args).length <= most;
}

/** What a page or a file from the web is saved as. With any option that could send something, it is more than that. */
function download(program: string, args: readonly ShellWord[], state: CommandState): FileStep[] | undefined {
  const texts = args.map((word) => expandWord(word, state, 'sh'));
  const names = program === 'curl' ? /^(?:-[LsSf]*o|--output)$/ : /^-q?O$/;
  const plain = program === 'curl' ? /^-[LsSfO]+$/ : /^-[qc]+$/;
  const named = texts.findIndex((text) => names.test(text ?? ''));
  const rest = texts.filter((_, at) => named < 0 || (at !== named && at !== named + 1));
  const [address = '', ...others] = rest.filter((text) => !text?.startsWith('-'));
  const options = rest.filter((text) => text?.startsWith('-'));
  const url = tryParseUrl(address);
  const isKept = program === 'wget' || named >= 0 || options.some((text) => text?.includes('O'));
  if (!url || others.length > 0 || !isKept || !options.every((text) => plain.test(text ?? ''))) return undefined;
  const to = wordPath(state, named < 0 ? basename(url.pathname) : texts[named + 1]);
  return to ? [{ verb: 'download', from: urlHost(address), to }] : undefined;
}

/** A wildcard in a folder's name is left to the shell. */
function matches(path: string): string[] | undefined {
  const [folder, pattern] = [dirname(path), basename(path)];
  if (/[*?[]/.test(folder) || pattern.includes('[')) return undefined;
  const source = pattern
    .replace(/[.+^${}()|\]\\]/g, '\\$&')
    .replace(/\*+/g, '.*')
    .replaceAll('?', '.');
  const names = attempt(() => readdirSync(folder)) ?? [];
  const isShown = (name: string) => pattern.startsWith('.') || !name.startsWith('.');
  return names
    .filter((name) => isShown(name) && new RegExp(`^${source}$`, 's').test(name))
    .map((one) => join(folder, one));
}

function isFolder(path: string): boolean {
  return attempt(() => readdirSync(path)) !== undefined;
}
