import { posixProgramIndex, programName } from './programs.ts';
import { wordText } from './shell-word.ts';
import { splitBash } from './split-bash.ts';

const interpreters =
  /^(?:(?:ba|z|da|k|fi)?sh|source|\.|python[\d.]*|node|deno|bun|tsx|ruby|perl|php|lua|rscript|pwsh|powershell)$/;

/** The files that a command runs by name, as it writes them: the person who allows it may have looked into these. */
export function scriptsRun(command: string): string[] {
  return splitBash(command).flatMap(({ words }) => {
    const texts = words.map(wordText);
    const at = posixProgramIndex(texts);
    const program = texts[at] ?? '';
    if (!interpreters.test(programName(program))) return /[\\/]/.test(program) ? [program] : [];
    return texts
      .slice(at + 1)
      .filter((word) => word && !word.startsWith('-'))
      .slice(0, 2);
  });
}
