import { existsSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { asOnDisk } from '../../machine/files/as-on-disk.ts';

const fenceLine = /^ {0,3}(`{3,}|~{3,})/;
// A link's target (in angle brackets or bare) with its title, or a code span.
const linkOrCode = /\]\((?:<([^<>\n]+)>|([^\s()]+))((?:\s+"[^"\n]*")?)\)|(?<!`)`([^`\n]+)`(?!`)/g;
const notARelativePath = /[*?{}<>|"$%\r\n]|^(?:[a-z][a-z0-9+.-]*:|[#~/\\\s])|\s$/i;
const maxPathLength = 1024;

/** The path of the file that a name means. */
export type FileFinder = (name: string) => string | undefined;

/** Makes links and code spans that name an existing file absolute, so that the pages can open them. */
export function absolutizeLinks(find: FileFinder, text: string): string {
  if (!text.includes('](') && !text.includes('`')) return text;
  return outsideFences(text, (line) => absolutizeLine(find, line));
}

/** Changes the lines that stand in no block of code. */
export function outsideFences(text: string, change: (line: string) => string): string {
  let fence: string | undefined;
  const lines = text.split('\n').map((line) => {
    const marker = fenceLine.exec(line)?.[1];
    if (fence === undefined && marker === undefined) return change(line);
    if (fence === undefined) fence = marker;
    else if (marker?.startsWith(fence) && line.trim() === marker) fence = undefined;
    return line;
  });
  return lines.join('\n');
}

function absolutizeLine(find: FileFinder, line: string): string {
  return line.replace(linkOrCode, (whole, bracketed?: string, bare?: string, title?: string, code?: string) => {
    if (code !== undefined) {
      const path = /[/\\]/.test(code) ? find(code) : undefined;
      return path ? `\`${path}\`` : whole;
    }
    const [target = '', ...fragment] = (bracketed ?? bare ?? '').split('#');
    const path = find(target);
    if (!path) return whole;
    const link = [path, ...fragment].join('#');
    return `](${/[\s()]/.test(link) ? `<${link}>` : link}${title})`;
  });
}

/** Of a file in the workspace, named from there. */
export function existingPath(workspace: string, candidate: string): string | undefined {
  if (!candidate || candidate.length > maxPathLength || notARelativePath.test(candidate)) return undefined;
  const path = asOnDisk(resolve(workspace, candidate));
  return path.startsWith(resolve(workspace) + sep) && existsSync(path) ? path : undefined;
}
