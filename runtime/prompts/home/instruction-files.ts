import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { trimmed } from '../../../common/json.ts';
import { cleanLine, cutText } from '../../../common/text/cut-text.ts';
import { parseFrontMatter } from '../../../common/text/front-matter.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readTextCapped } from '../../../machine/files/read-text-capped.ts';
import { pathWithin } from '../../../machine/files/real-path.ts';
import { skillFileName } from '../skills/skill-file.ts';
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

/** With `names`, the route is a folder and stands for the files in it that match. */
const places: { route: string; vendor: string; names?: RegExp }[] = [
  { route: 'AGENTS.md', vendor: 'agents' },
  { route: 'CLAUDE.md', vendor: 'claude' },
  { route: 'GEMINI.md', vendor: 'gemini' },
  { route: '.cursorrules', vendor: 'cursor' },
  { route: '.windsurfrules', vendor: 'windsurf' },
  { route: '.clinerules', vendor: 'cline' },
  { route: '.github/copilot-instructions.md', vendor: 'copilot' },
  { route: '.github/instructions', vendor: 'copilot', names: /\.instructions\.md$/i },
  { route: '.cursor/rules', vendor: 'cursor', names: /\.mdc?$/i },
  { route: '.windsurf/rules', vendor: 'windsurf', names: /\.md$/i },
  { route: '.clinerules', vendor: 'cline', names: /\.md$/i },
];

/** Of coding agents: settings, skills and further instructions that they take from the folder in which they start. */
const settingsPlaces = [
  '.agents',
  '.claude',
  '.codex',
  '.copilot',
  '.cursor',
  '.gemini',
  '.grok',
  '.kimi',
  '.opencode',
  '.windsurf',
  '.github/agents',
  '.github/hooks',
  '.github/skills',
  '.mcp.json',
  'AGENTS.override.md',
  'CLAUDE.local.md',
];

/** The files and folders whose texts steer an agent that starts in the folder that holds them, or in one above. */
export const steeringPlaces = [...places.map(({ route }) => route), ...settingsPlaces, skillFileName];

const maxFiles = 24;
const maxBytes = 64 * 1024;
const maxDescription = 300;

export function readInstructionFiles(project: string): InstructionFile[] {
  const files: InstructionFile[] = [];
  for (const { route, vendor, names } of places) {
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
