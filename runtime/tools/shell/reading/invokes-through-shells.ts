import { dialectOf, maxNesting, nestedCommandIndex, posixProgramIndex, programName } from './programs.ts';
import { type Dialect, type ShellWord, wordText } from './shell-word.ts';
import { splitBash } from './split-bash.ts';
import { splitCmd } from './split-cmd.ts';
import { splitPowerShell } from './split-powershell.ts';

type IsTarget = (program: string) => boolean;

const splitters = { sh: splitBash, ps: (text: string) => splitPowerShell(text, { keepCall: true }), cmd: splitCmd };

/** Whether the command starts such a program, itself or through the shells it starts. */
function invokesThroughShells(
  words: readonly string[],
  dialect: Dialect,
  isTarget: IsTarget,
  depth = 0,
  written?: readonly ShellWord[],
): boolean {
  const index = programIndex(words, dialect, written);
  const program = programName(words[index] ?? '');
  if (!program) return false;
  if (isTarget(program)) return true;
  const inner = dialectOf(program);
  const from = inner && depth < maxNesting ? nestedCommandIndex(inner, words.slice(index + 1)) : -1;
  if (!inner || from < 0) return false;
  const rest = words.slice(index + 1 + from);
  const asWritten = rest.length > 1 && written?.slice(index + 1 + from).map(({ raw }) => raw);
  return textInvokes(inner === 'sh' ? (rest[0] ?? '') : (asWritten || rest).join(' '), inner, isTarget, depth + 1);
}

export function textInvokes(text: string, dialect: Dialect, isTarget: IsTarget, depth = 0): boolean {
  return splitters[dialect](text).some(({ words }) =>
    invokesThroughShells(words.map(wordText), dialect, isTarget, depth, words),
  );
}

function programIndex(words: readonly string[], dialect: Dialect, written?: readonly ShellWord[]): number {
  if (dialect === 'sh') return posixProgramIndex(words);
  if (dialect === 'cmd') return words[0]?.toLowerCase() === 'call' ? 1 : 0;
  if (words[0] === '&' || words[0] === '.') return 1;
  const isExpression = /^['"$[]/.test(written?.[0]?.raw ?? '');
  return isExpression ? -1 : 0;
}
