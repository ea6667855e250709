import { attempt } from '../../../common/attempt.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readFileSync, writeFileSync } from '../../../machine/files/open-file.ts';

const frontMatter = /^\uFEFF?---[ \t]*\n(?:(.*?)\n)??---[ \t]*(?:\n(.*))?$/s;
const descriptionEntry = /^description\s*:.*(?:\n+[ \t]+.*)*/m;

/**
 * Puts a description into a SKILL.md, unless its author changed the file after it was read with the hash `sha256`.
 * The file is written in place, because it is the author's: its rights and links stay. Says whether it was written.
 */
export function writeDescription(file: string, name: string, description: string, sha256: string): boolean {
  const write = () => {
    const text = readFileSync(file, 'utf8');
    if (sha256Hex(text) !== sha256) return false;
    writeFileSync(file, withDescription(text, name, description));
    return true;
  };
  return attempt(write) ?? false;
}

function withDescription(given: string, name: string, description: string): string {
  const text = given.replace(/\r\n?/g, '\n');
  const line = `description: ${JSON.stringify(description)}`;
  const found = frontMatter.exec(text);
  if (!found) return `---\nname: ${name}\n${line}\n---\n\n${text.trim()}\n`;
  const [, header = '', rest = ''] = found;
  return `---\n${headerWith(header, line)}\n---\n\n${rest.replace(/^\n+/, '')}`;
}

function headerWith(header: string, line: string): string {
  if (descriptionEntry.test(header)) return header.replace(descriptionEntry, () => line);
  const nameEntry = /^name\s*:.*/m;
  if (nameEntry.test(header)) return header.replace(nameEntry, (name) => `${name}\n${line}`);
  return presentTexts([line, header]).join('\n');
}
