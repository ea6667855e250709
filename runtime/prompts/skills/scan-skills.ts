import { readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { skillFileName } from '../../../common/records/skill.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { CheckOptions, FoundSkill, SkillProblem } from './check-skill-file.ts';
import { checkSkillFile } from './check-skill-file.ts';
import { skillFileIn } from './skill-file.ts';

export interface SkillScan {
  root: string;
  skills: FoundSkill[];
  problems: { route: string; problem: SkillProblem }[];
  /** A limit ended the scan, so there may be more. */
  truncated: boolean;
}

interface ScanOptions extends CheckOptions {
  maxDepth?: number;
  maxFolders?: number;
  maxSkills?: number;
}

const agentToolFolder = /^\.(?:agents?|claude|codex|github|cursor|gemini|windsurf|opencode)$/;
const generatedFolder =
  /^(?:node_modules|bower_components|vendor|dist|build|out|target|coverage|__pycache__|venv|site-packages)$/i;

/** Finds the skills of a tree that was written outside the app, the shallow ones first. */
export function scanSkills(root: string, options: ScanOptions): SkillScan {
  const { maxDepth = 4, maxFolders = 2000, maxSkills = 200 } = options;
  const scan: SkillScan = { root: resolve(root), skills: [], problems: [], truncated: false };
  const queue: string[][] = [[]];
  for (const [index, parts] of queue.entries()) {
    const folder = join(scan.root, ...parts);
    const entries = attempt(() => readdirSync(folder, { withFileTypes: true })) ?? [];
    // A SKILL.md that is a link could show any file of this PC as a skill of the project.
    const isSkill = entries.some((entry) => entry.name === skillFileName && entry.isFile());
    if (index >= maxFolders || (isSkill && scan.skills.length >= maxSkills)) {
      scan.truncated = true;
      break;
    }
    if (isSkill) {
      addSkill(scan, folder, parts.join('/'), options);
      continue;
    }
    const below = entries.flatMap((entry) => (entry.isDirectory() && isSearched(entry.name) ? entry.name : []));
    if (parts.length < maxDepth) for (const name of below.sort()) queue.push([...parts, name]);
    else if (below.length > 0) scan.truncated = true;
  }
  scan.skills.sort((a, b) => compareText(a.route, b.route));
  return scan;
}

function addSkill({ skills, problems }: SkillScan, folder: string, route: string, options: CheckOptions): void {
  const found = checkSkillFile(skillFileIn(folder), route, options);
  if (typeof found === 'string') problems.push({ route, problem: found });
  else if (skills.some(({ name }) => name === found.name)) problems.push({ route, problem: 'duplicate' });
  else skills.push(found);
}

function isSearched(name: string): boolean {
  return name.startsWith('.') ? agentToolFolder.test(name) : !generatedFolder.test(name);
}

export function skillIndexLines(skills: readonly FoundSkill[], { max = 30, descriptionChars = 300 } = {}): string[] {
  return skills
    .toSorted((a, b) => a.name.localeCompare(b.name) || compareText(a.route, b.route))
    .slice(0, max)
    .map(
      ({ name, description, route }) =>
        `- ${name} – ${cutText(description, descriptionChars)}${route && ` (${route})`}`,
    );
}
