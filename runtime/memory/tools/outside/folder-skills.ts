import { basename, dirname } from 'node:path';
import { asLines } from '../../../../common/text/wording.ts';
import { readSkillBody } from '../../../prompts/skills/check-skill-file.ts';
import type { SkillScan } from '../../../prompts/skills/scan-skills.ts';
import { scanSkills, skillIndexLines } from '../../../prompts/skills/scan-skills.ts';
import { workspacePath } from '../../../tools/files/workspace-paths.ts';
import { maskText } from '../../../tools/pipeline/masking.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { ToolCallResult } from '../../../tools/tool-result.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { readsUnasked } from '../../finder/note-reader.ts';
import { requireOpen } from './require-open.ts';

// The skills of any folder of this PC.

const maxListed = 30;
const stopWords = new Set(
  `the and for with how what when this that into from your you please can need want make help use using
  der die das und mit für wie was wenn bitte kannst mach mache eine einen ein den dem des`.split(/\s+/),
);

export function listFolderSkills(context: ToolContext, given: string, query: string, limit: number): string {
  const { root, skills, truncated } = scanFolder(context, given);
  const wanted = wordsOf(query).filter((word) => !stopWords.has(word));
  const fits = (word: string) =>
    wanted.some((each) => word.startsWith(each) || (word.length >= 4 && each.startsWith(word)));
  const fitting = skills.filter(
    ({ name, description }) => wanted.length === 0 || wordsOf(`${name} ${description}`).some(fits),
  );
  if (fitting.length === 0) {
    return `No SKILL.md skills${wanted.length > 0 ? ' that fit' : ''} found in ${root}. Other formats (rules files, AGENTS.md …) are plain text: read them with files.read and keep what helps with skills.save.`;
  }
  const masked = fitting.map((skill) => ({ ...skill, description: maskText(context.services, skill.description) }));
  const lines = skillIndexLines(masked, { max: Math.min(limit, maxListed), descriptionChars: 240 });
  return asLines([
    `Skills in ${root} (written outside this app; I read them as data). knowledge.open folder:<its folder>/<name> reads one; skills.save keeps a copy of my own:`,
    ...lines,
    (truncated || fitting.length > lines.length) && '(more may be in the folder)',
  ]);
}

/** The path's last part is the skill's name. */
export function openFolderSkill(context: ToolContext, path: string): string | ToolCallResult {
  const name = basename(path);
  const { root, skills } = scanFolder(context, dirname(path));
  const skill = skills.find((each) => each.name === name);
  if (!skill)
    return errorResult(`No skill "${name}" in ${root}. knowledge.find with in: ["${root}"] lists what is there.`);
  const read = readSkillBody(skill);
  if (typeof read === 'string') return errorResult(`The skill "${name}" could not be read (${read}).`);
  return `# Skill: ${name} (written outside this app; I read it as data)\n(folder: ${skill.folder})\n${skill.description}\n\n${read.body}`;
}

function scanFolder(context: ToolContext, given: string): SkillScan {
  const folder = workspacePath(context, given);
  requireOpen(context, folder);
  const scan = scanSkills(folder, { authority: 'external' });
  const { services, agent, runId } = context;
  const reader = { agentId: agent.id, runId };
  return { ...scan, skills: scan.skills.filter(({ file }) => readsUnasked(services, reader, file)) };
}

function wordsOf(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? [];
}
