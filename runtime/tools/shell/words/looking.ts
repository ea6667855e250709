// Programs that only show something, and the options with which they do no more than that.
import { type ShellWord, wordText } from '../reading/shell-word.ts';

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

export function onlyLooks(program: string, option: string): boolean {
  if (program === 'find') return findTests.test(option);
  return lookingOptions.test(option) && !listOptions[program]?.test(option);
}

/** Without options and their values: `head -n 20 notes.txt`. */
export function operandsOf(program: string, args: readonly ShellWord[]): ShellWord[] {
  const isValue = ({ raw }: ShellWord, at: number) =>
    program === 'stat'
      ? args[at - 1]?.raw === '-c'
      : valued[program]?.test(args[at - 1]?.raw ?? '') && /^\+?\d+$/.test(raw);
  return args.filter((word, at) => !word.raw.startsWith('-') && !isValue(word, at));
}

/** `sort -o` and `sort -T` write files, and `grep -r` reads others. */
export function isFilter(program: string, args: readonly ShellWord[]): boolean {
  const most = filters[program];
  const isMore = program === 'grep' ? /^-(?![ivcwnxEF]+$)/ : /^-(?:-|.*[oT])/;
  const isPlain = !args.some((word) => (word.glob && program !== 'tr') || word.opaque || isMore.test(wordText(word)));
  return most !== undefined && isPlain && operandsOf(program, args).length <= most;
}
