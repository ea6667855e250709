import type { Dialect } from './shell-word.ts';

/** How deep a shell started by a shell is followed. */
export const maxNesting = 4;

const wrappers =
  'if then else elif do while until ! { } time sudo command builtin exec nohup nice doas env timeout'.split(' ');

/** Without its folder and ending, in lower case. */
export function programName(word: string): string {
  return word
    .replace(/^.*[\\/]/, '')
    .replace(/\.(exe|com|cmd|bat)$/i, '')
    .toLowerCase();
}

/** The dialect that the program reads, when it is a shell. */
export function dialectOf(program: string): Dialect | undefined {
  if (['sh', 'bash', 'zsh', 'dash', 'ksh'].includes(program)) return 'sh';
  if (program === 'pwsh' || program === 'powershell') return 'ps';
  return program === 'cmd' ? 'cmd' : undefined;
}

/** Where the program stands among the words of a POSIX command; -1 when it runs none. */
export function posixProgramIndex(words: readonly string[]): number {
  let wrapper: string | undefined;
  for (let index = 0; index < words.length; index++) {
    const word = words[index] ?? '';
    if (wrapper === 'command' && /^-[vV]$/.test(word)) return -1;
    if (wrappers.includes(programName(word))) wrapper = programName(word);
    else if (wrapper === 'timeout' && /^(?:[\d.]+[smhd]?|-[ks])$/.test(word)) index += word.startsWith('-') ? 1 : 0;
    else if (wrapper && wrapper !== 'command' && /^-[ugn]$/.test(word) && !(wrapper === 'sudo' && word === '-n'))
      index++;
    else if (!/^[A-Za-z_]\w*=/.test(word) && !(wrapper && word.startsWith('-'))) return index;
  }
  return -1;
}

/** Where the text of a nested command begins among a shell's arguments; -1 when it is given none. */
export function nestedCommandIndex(dialect: Dialect, args: readonly string[]): number {
  const flag = { sh: /^-[a-zA-Z]*c[a-zA-Z]*$/, ps: /^-(c|command)$/i, cmd: /^\/[ck]$/i }[dialect];
  const index = args.findIndex((word) => flag.test(word));
  return index < 0 ? -1 : index + 1;
}
