import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { trimmed } from '../../../common/json.ts';
import { cleanLine, cutText } from '../../../common/text/cut-text.ts';
import { parseFrontMatter } from '../../../common/text/front-matter.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readTextCapped } from '../../../machine/files/read-text-capped.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { instructionPlaces } from '../../security/steering-places.ts';
import { stripInvisible } from '../skills/strip-invisible.ts';
import { summarizeMarkdown } from '../skills/summarize-markdown.ts';

/** A file in which a project tells coding tools its conventions. */
export interface InstructionFile {
  /** Its path in the project, with "/". */
  route: string;
  file: string;
  /** The tool that reads such a file. */
  vendor: string;
  title: string;
  description: string;
  text: string;
  size: number;
  sha256: string;
  always: boolean;
}

const maxFiles = 24;
const maxBytes = 64 * 1024;
const maxDescription = 300;

export function readInstructionFiles(project: string): InstructionFile[] {
  const files: InstructionFile[] = [];
  for (const { route, vendor, names } of instructionPlaces) {
    for (const each of names ? routesIn(project, route, names) : [route]) {
      const file = readInstructionFile(project, each, vendor);
      if (file && files.push(file) === maxFiles) return files;
    }
  }
  return files;
}

function routesIn(project: string, folder: string, names: RegExp): string[] {
  return (attempt(() => readdirSync(join(project, folder), { withFileTypes: true })) ?? [])
    .filter((entry) => entry.isFile() && names.test(entry.name))
    .map(({ name }) => `${folder}/${name}`)
    .sort();
}

function readInstructionFile(project: string, route: string, vendor: string): InstructionFile | undefined {
  const file = join(project, route);
  // A cloned repository may hold a link to any file of the person's, a key too, which would stand in the prompt whole.
  if (!pathWithin(project, file)) return undefined;
  const read = readTextCapped(file, maxBytes);
  if (typeof read === 'string') return undefined;
  const { data, body } = parseFrontMatter(stripInvisible(read.text).text.replace(/\r\n?/g, '\n'));
  if (!body) return undefined;
  const described = cutText(cleanLine(trimmed(data.description)), maxDescription);
  return {
    route,
    file,
    vendor,
    title: route,
    description: described || summarizeMarkdown(body, maxDescription),
    text: body,
    size: read.size,
    sha256: sha256Hex(read.text),
    always: data.alwaysApply === true || ['**', '**/*'].includes(trimmed(data.applyTo)),
  };
}
