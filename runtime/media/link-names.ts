import { type FileFinder, outsideFences } from './absolutize-links.ts';

/** Code, links, pictures and addresses; a name in them belongs to them. Bounded, so that a line of "[" takes no time. */
const apart =
  /`([^`\n]+)`|!?\[[^\]\n]{0,300}\](?:\([^)\n]{0,1000}\)|\[[^\]\n]{0,300}\])?|<[^>\n]{0,300}>|(?<![a-z])[a-z][a-z+.-]{1,15}:\/\/\S+/gi;
const ending = /(?<=[\p{L}\p{M}\p{N})_-])\.[a-z][a-z\d]{0,7}(?![\p{L}\p{M}\p{N}_-]|[./\\][\p{L}\p{N}])/giu;
/** No character of it means anything to Markdown, or hides or turns others. */
const plainName = /[\p{L}\p{M}\p{N} .,_()&+'’/-]*$/u;
const wordStart = /(?<![\p{L}\p{M}\p{N}.,_&+'’/-])[\p{L}\p{M}\p{N}_]/gu;
const maxNameChars = 120;
const maxWords = 8;
const maxLookUps = 300;

/** Makes the names of files in an agent's text links to them, as in "I wrote Price list.md". */
export function linkNames(find: FileFinder, text: string): string {
  let lookUps = 0;
  const linkTo = (name: string) => {
    const path = ++lookUps > maxLookUps ? undefined : find(name);
    return path && !/[<>\n]/.test(path) ? `[${name}](<${path}>)` : undefined;
  };

  function linkIn(prose: string): string {
    let linked = '';
    let from = 0;
    for (const { index, 0: dotted } of prose.matchAll(ending)) {
      const end = index + dotted.length;
      const before = prose.slice(Math.max(from, end - maxNameChars), end);
      const stretch = plainName.exec(before)?.[0] ?? '';
      const starts = [...stretch.matchAll(wordStart)].slice(-maxWords);
      // The longest first: "list.md" may be a file beside "Price list.md".
      for (const start of starts) {
        const name = stretch.slice(start.index);
        const link = linkTo(name);
        if (!link) continue;
        linked += prose.slice(from, end - name.length) + link;
        from = end;
        break;
      }
    }
    return linked + prose.slice(from);
  }

  return outsideFences(text, (line) => {
    if (/^(?: {4}|\t)\s*(?![-*+\d\s])/.test(line)) return line;
    let result = '';
    let from = 0;
    for (const { index, 0: whole, 1: code } of line.matchAll(apart)) {
      const named = code ? linkIn(code) : '';
      result += linkIn(line.slice(from, index)) + (named.startsWith(`[${code}](`) ? named : whole);
      from = index + whole.length;
    }
    return result + linkIn(line.slice(from));
  });
}
