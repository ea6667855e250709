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

/** What happens to one file or folder. */
export interface FileStep {
  verb: 'copy' | 'delete' | 'download' | 'list' | 'make' | 'move' | 'read';
  /** A whole path, or the site that it comes from. */
  from: string;
  /** Nothing where only the run itself tells. */
  to?: string;
  /** What stands there is kept. */
  keeps?: boolean;
}

const verbs: Record<string, FileStep['verb']> = {
  ...{ mv: 'move', cp: 'copy', rm: 'delete', rmdir: 'delete', mkdir: 'make', ls: 'list' },
  ...{ cat: 'read', head: 'read', tail: 'read', wc: 'read' },
};
const plainOptions = /^(?:-[finruvaRp]+|--(?:no-clobber|verbose|force|recursive|parents|archive))$/;
const controls = 'if then else fi do done while until for ! { }'.split(' ');
const harmless = ['echo', 'true', 'test', '[', 'pwd'];

/**
 * Each file that a POSIX command touches, when all of its parts are known ones: nothing for any other command, or the person
 * would read of the half that is plain.
 */
export function fileSteps(command: string, facts: CommandFacts): FileStep[] | undefined {
  const spend = countEffort();
  const found = { deletes: [], searches: [], runs: [] };
  const state: CommandState = { facts, found, spend, cwd: facts.cwd, variables: new Map(), nested() {} };
  const loops = new Map<string, string[]>();
  // Sums and silenced messages change nothing.
  const text = command
    .replace(/\$\(\([\w\s+*-]*\)\)/g, '1')
    .replace(/(?<=\s)(?:[12&]?>\s?\/dev\/null|2>&1)(?=\s|;|$)/g, '');
  if (/`|\$\(|[<>]/.test(text)) return undefined;

  const pathsOf = (word: ShellWord): string[] | undefined => {
    const [, name = ''] = /^"?\$\{?(\w+)\}?"?$/.exec(word.raw) ?? [];
    const path = wordPath(state, expandWord(word, state, 'sh'));
    if (/(?<!\$)\{/.test(word.raw)) return undefined;
    return loops.get(name) ?? (path ? (word.glob ? matches(path) : [path]) : undefined);
  };

  const steps: FileStep[] = [];
  for (const { words } of splitBash(text)) {
    const start = words.findIndex((word) => !controls.includes(wordText(word)));
    const [first, ...args] = start < 0 ? [] : words.slice(start);
    if (!first || harmless.includes(first.raw)) continue;
    const isLoop = start > 0 && wordText(words[start - 1] as ShellWord) === 'for';
    const program = first.raw;
    if (isLoop) {
      const items = args.slice(1).map(pathsOf);
      if (args[0]?.raw !== 'in' || !items.every((one) => one !== undefined)) return undefined;
      loops.set(program, items.flat());
      state.variables.set(program, undefined);
    } else if (/^[a-z]\w*=/.test(program) && args.length === 0) {
      state.variables.set(program.replace(/=.*/s, ''), undefined);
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
    const options = args.filter(({ raw }) => raw.startsWith('-'));
    const operands = args.filter(({ raw }) => !raw.startsWith('-'));
    if (!verb || !options.every(({ raw }) => raw === '--' || plainOptions.test(raw))) return undefined;
    const target = verb === 'move' || verb === 'copy' ? operands.pop() : undefined;
    const sources = operands.map(pathsOf);
    if (!sources.every((one) => one !== undefined)) return undefined;
    const all = sources.flat();
    if (verb === 'list' && all.length === 0) return [{ verb, from: state.cwd ?? '' }];
    if (all.length === 0) return undefined;
    if (!target) return all.map((from) => ({ verb, from }));
    const to = pathsOf(target)?.[0];
    const keeps = options.some(({ raw }) => /^-\w*n|^--no-clobber/.test(raw));
    const isInto = to !== undefined && (all.length > 1 || /\/["']?$/.test(target.raw) || isFolder(to));
    if (!to && verb === 'copy') return undefined;
    return all.map((from) => ({ verb, from, to: isInto ? join(to, basename(from)) : to, keeps }));
  }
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
