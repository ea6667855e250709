import { join } from 'node:path';
import { asObject, asText, trimmed, tryParseJson } from '../../../common/json.ts';
import { skillFileName } from '../../../common/records/skill.ts';
import { cleanLine } from '../../../common/text/cut-text.ts';
import { parseFrontMatter, readFrontMatterValue, stringList } from '../../../common/text/front-matter.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';

export const maxMarks = 20;

export interface SkillFile {
  /** Empty when the file gives none. */
  name: string;
  description: string;
  modes: string[];
  always: boolean;
  /** Where it came from: `url:<link>` or `library:<entry>@<version>`. */
  derivedFrom: string[];
  version?: string;
  body: string;
}

export function skillFileIn(folder: string): string {
  return join(folder, skillFileName);
}

export function parseSkillFile(text: string): SkillFile {
  const { data, body } = parseFrontMatter(text);
  const metadata = asObject(data.metadata);
  return {
    name: trimmed(data.name),
    description: cleanLine(asText(data.description)),
    modes: [...new Set([...stringList(data.modes), ...stringList(metadata.modes)])],
    always: data.always === true || metadata.always === true,
    derivedFrom: cleanMarks(stringList(data['derived-from'])),
    version: skillVersion(data.version ?? metadata.version),
    body,
  };
}

export function skillFileText({ name, description, derivedFrom, modes, always, body }: SkillFile): string {
  const header = presentTexts([
    `name: ${scalar(name)}`,
    `description: ${JSON.stringify(description)}`,
    derivedFrom.length > 0 && `derived-from: ${JSON.stringify(derivedFrom)}`,
    (modes.length > 0 || always) && 'metadata:',
    modes.length > 0 && `  modes: [${modes.map(scalar).join(', ')}]`,
    always && '  always: true',
  ]);
  return `---\n${header.join('\n')}\n---\n\n${body.trim()}\n`;
}

/** A new version of a source takes the place of the old one. */
export function mergeDerivedFrom(old: readonly string[], given: readonly string[]): string[] {
  const sourceOf = (mark: string) => mark.replace(/@[0-9a-f]{6,64}$/i, '');
  const added = cleanMarks(given);
  const renewed = new Set(added.map(sourceOf));
  return [...old.filter((mark) => !renewed.has(sourceOf(mark))), ...added].slice(0, maxMarks);
}

function cleanMarks(marks: readonly string[]): string[] {
  return [...new Set(marks.map(cleanLine).filter(Boolean))];
}

/** A key such as "007" or "true" is quoted, or it would be read back as something else. */
function scalar(key: string): string {
  return readFrontMatterValue(key) === key && tryParseJson(key) === undefined ? key : JSON.stringify(key);
}

function skillVersion(value: unknown): string | undefined {
  const text = typeof value === 'number' ? String(value) : trimmed(value);
  return /^[\w.+-]{1,40}$/.test(text) ? text : undefined;
}
