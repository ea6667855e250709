import { dialectOf, nestedCommandIndex, posixProgramIndex, programName } from './programs.ts';
import { wordText } from './shell-word.ts';
import { splitBash } from './split-bash.ts';

const interpreters =
  /^(?:(?:ba|z|da|k|fi)?sh|source|\.|python[\d.]*|node|deno|bun|tsx|ruby|perl|php|lua|rscript|pwsh|powershell)$/;

/** Linux opens no longer path. Whole programs stand here, too, and to look for one with thousands of slashes takes seconds. */
const maxPathChars = 4096;

/** The files that a command runs by name, as it writes them: the person who allows it may have looked into these. */
export function scriptsRun(text: string): string[] {
  return splitBash(text).flatMap((command) => {
    const texts = command.words.map(wordText);
    const at = posixProgramIndex(texts);
    const program = texts[at] ?? '';
    const args = texts.slice(at + 1);
    const name = programName(program);
    if (!interpreters.test(name)) return /[\\/]/.test(program) ? [program] : [];
    const words = args.filter((word) => word && !word.startsWith('-')).slice(0, 2);
    const nested = dialectOf(name) === 'sh' ? args[nestedCommandIndex('sh', args)] : undefined;
    return [...words.filter((word) => word.length <= maxPathChars), ...(nested ? scriptsRun(nested) : [])];
  });
}
