import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { tryParseUrl, urlHost } from '../../../../common/web-hosts.ts';
import { realPathReadings } from '../../../../machine/files/real-path.ts';
import type { CommandFacts, CommandState } from '../analysis/command-state.ts';
import { countEffort } from '../analysis/command-too-large.ts';
import { expandWord } from '../analysis/expand-word.ts';
import { wordPath } from '../analysis/targets.ts';
import { type ShellWord, wordText } from '../reading/shell-word.ts';
import { splitBash } from '../reading/split-bash.ts';
import { assignedValue, madePiece, withMadePieces } from './made-names.ts';
import { namesMatching } from './names-matching.ts';

/** What they get through a pipe they only show: the words that each takes besides its options. */
const filters: Record<string, number> = { head: 0, tail: 0, wc: 0, sort: 0, uniq: 0, cut: 0, grep: 1, tr: 2 };
/**
 * With these a program only looks, and only at what its other words name. Others run something, write, or tell what stands in
 * one more file: `find -exec`, `wc --files0-from=notes.txt`, `md5sum -c notes.txt`.
 */
const lookingOptions =
  /^-(?:\w*|c%.*|-(?:all|almost-all|apparent-size|brief|bytes|chars|color|format|full-time|group-directories-first|human-readable|lines|max-depth|number|printf|recursive|reverse|size|sort|summarize|time|time-style|total|unified|words)?(?:=.*)?)$/s;
const listOptions: Record<string, RegExp> = { du: /^-\w*X/, diff: /^-\w*X/, md5sum: /^-\w*c/, sha256sum: /^-\w*c/ };
const findTests =
  /^-(?:\d+\w?|[HLP]|i?name|i?path|i?regex|type|size|empty|perm|user|group|m(?:in|ax)depth|[acm](?:time|min)|print0?|printf|ls|not|a|and|o|or|prune|xdev|mount)$/;
/** The values that stand behind them name no file. */
const valued: Record<string, RegExp> = { head: /^-[nc]$/, tail: /^-[nc]$/, sort: /^-k$/, cut: /^-[cd]$/, du: /^-d$/ };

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
/**
 * With these a program writes and deletes what its other words name, and nothing else or elsewhere: `cp --parents` adds
 * folders to the target, and `rmdir -p` deletes those above.
 */
const plainOptions: Partial<Record<string, RegExp>> = {
  mv: /^(?:-[finuv]+|--(?:no-clobber|verbose|force))$/,
  cp: /^(?:-[finruvaRp]+|--(?:no-clobber|verbose|force|recursive|archive))$/,
  rm: /^(?:-[firRv]+|--(?:verbose|force|recursive))$/,
  rmdir: /^(?:-v|--verbose)$/,
  mkdir: /^(?:-[pv]+|--(?:parents|verbose))$/,
};
const controls = 'if then else fi do done while until for ! { }'.split(' ');
const harmless = ['echo', 'true', 'test', '[', 'pwd'];
/** It surely goes there: not in a shell of its own, in a pipe, or only if something else went well. */
const goesFirst = /^\s*cd\s+(?:[^\s;&|()"'\\]|\\.|"[^"]*"|'[^']*')+\s*(?:&&|[;\n]|$)/s;

/**
 * Each file that a POSIX command touches, when all of its parts are known ones: nothing for any other command, or the person
 * would read of the half that is plain.
 */
export function fileSteps(command: string, facts: CommandFacts): FileStep[] | undefined {
  const spend = countEffort();
  const found = { deletes: [], searches: [], runs: [], loses: [] };
  const state: CommandState = { facts, found, spend, cwd: facts.cwd, variables: new Map(), nested() {} };
  const loops = new Map<string, string[]>();
  // Silenced messages change nothing.
  const text = withMadePieces(command).replace(/(?<=[^\\]\s)(?:[12&]?>\s?\/dev\/null|2>&1)(?=\s|;|$)/g, '');
  // To the shell a carriage return is a letter.
  if (/`|\$\(|[<>\r]/.test(text)) return undefined;

  const pathsOf = (word: ShellWord): string[] | undefined => {
    const [, name = ''] = /^"?\$\{?(\w+)\}?"?$/.exec(word.raw) ?? [];
    const written = expandWord(word, state, 'sh');
    const path = wordPath(state, written);
    // `~ann` is somebody's home, and a word in quotes may be an option too.
    if (/(?<!\$)\{|^~[^/]/.test(word.raw) || written?.startsWith('-')) return undefined;
    if (loops.has(name)) return loops.get(name);
    if (!written || !path || (written.includes('..') && realPathReadings(written, state.cwd ?? '/').length > 1))
      return undefined;
    const found = word.glob ? namesMatching(path) : [path];
    const areOptions = word.glob && !written.includes('/') && found?.some((one) => basename(one).startsWith('-'));
    return areOptions ? undefined : found;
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
      for (const word of args.filter(({ glob }) => glob)) {
        const listed = stepsOf('ls', word.raw.includes('/') ? [word] : []);
        if (!listed) return undefined;
        steps.push(...listed);
      }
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
      const isSure = each === commands[0] && goesFirst.test(text) && !facts.env.CDPATH;
      if (!folder || !isSure || !isFolder(folder)) return undefined;
      steps.push({ verb: 'list', from: folder });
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
    const isPlain = ({ raw }: ShellWord, at: number) =>
      raw === '--' ? at === options.length - 1 : plainOptions[program]?.test(raw);
    if (!options.every(isPlain)) return undefined;
    const target = verb === 'move' || verb === 'copy' ? operands.pop() : undefined;
    const all = allOf(operands, verb === 'make');
    if (!all?.length) return undefined;
    if (!target) return all.map((from) => ({ verb, from }));
    const [to, ...others] = pathsOf(target) ?? [];
    if (!to || others.length > 0) return undefined;
    const has = (option: RegExp) => options.some(({ raw }) => option.test(raw));
    const keeps = has(/^-\w*n|^--no-clobber/) && !has(/^-\w*[fiu]|^--force/);
    const areMany = operands.length > 1 || (operands[0]?.glob && all.length > 1);
    const isMade = steps.some(({ verb: did, from }) => did === 'make' && `${from}/`.startsWith(`${to}/`));
    const isInto = areMany || isMade || /\/["']?$/.test(target.raw) || isFolder(to);
    return all.map((from) => ({ verb, from, to: isInto ? join(to, basename(from)) : to, keeps }));
  }

  function looksOf(verb: 'list' | 'read', program: string, args: readonly ShellWord[]): FileStep[] | undefined {
    const texts = args.map((word) => expandWord(word, state, 'sh') ?? '-?');
    const isOption = (text: string) => text.startsWith('-');
    // Behind "--", what looks like an option is a file.
    const end = texts.indexOf('--');
    if (end >= 0 && texts.slice(end + 1).some(isOption)) return undefined;
    if (!texts.every((text) => !isOption(text) || onlyLooks(program, text))) return undefined;
    const words = args.filter(({ raw }) => !/^-[LHP]$/.test(raw));
    const tests = program === 'find' ? words.findIndex(({ raw }) => /^[-(!\\]/.test(raw)) : -1;
    const all = allOf(operandsOf(program, tests < 0 ? words : words.slice(0, tests)));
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
  if (!url?.host || others.length > 0 || !isKept || !options.every((text) => plain.test(text ?? ''))) return undefined;
  const to = wordPath(state, named < 0 ? basename(url.pathname) : texts[named + 1]);
  return to ? [{ verb: 'download', from: urlHost(address), to }] : undefined;
}

function isFolder(path: string): boolean {
  return attempt(() => readdirSync(path)) !== undefined;
}

// Programs that only show something, and the options with which they do no more than that.

function onlyLooks(program: string, option: string): boolean {
  if (program === 'find') return findTests.test(option);
  return lookingOptions.test(option) && !listOptions[program]?.test(option);
}

/** Without options and their values: `head -n 20 notes.txt`. */
function operandsOf(program: string, args: readonly ShellWord[]): ShellWord[] {
  const isValue = ({ raw }: ShellWord, at: number) =>
    program === 'stat'
      ? args[at - 1]?.raw === '-c'
      : valued[program]?.test(args[at - 1]?.raw ?? '') && /^\+?\d+$/.test(raw);
  return args.filter((word, at) => !word.raw.startsWith('-') && !isValue(word, at));
}

/** `sort -o` and `sort -T` write files, and `grep -r` reads others. */
function isFilter(program: string, args: readonly ShellWord[]): boolean {
  const most = filters[program];
  const isMore = program === 'grep' ? /^-(?![ivcwnxEF]+$)/ : /^-(?:-|.*[oT])/;
  const isPlain = !args.some((word) => (word.glob && program !== 'tr') || word.opaque || isMore.test(wordText(word)));
  return most !== undefined && isPlain && operandsOf(program, args).length <= most;
}
