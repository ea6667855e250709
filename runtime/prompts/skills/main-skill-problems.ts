import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { MainSkillProblem } from '../../../common/records/skill.ts';
import { folderNames } from './folder-names.ts';
import { scanSkills } from './scan-skills.ts';
import { maxSkillFileBytes } from './skill-copies.ts';
import { skillFileIn } from './skill-file.ts';
import type { SkillRegistry } from './skill-registry.ts';

const limits = { authority: 'agent', maxDepth: 2, maxSkills: 20, maxBytes: maxSkillFileBytes };

/** What is wrong in an agent's `skills/`, so that the person can mend their own files. */
export function mainSkillProblems(folder: string, agentId: string, registry: SkillRegistry): MainSkillProblem[] {
  const listedAs = new Map(registry.mainFor({ id: agentId }).map(({ path, name }) => [resolve(path), name]));
  const problems: MainSkillProblem[] = existsSync(skillFileIn(folder)) ? [{ folder: '', problem: 'misplaced' }] : [];
  for (const sub of folderNames(folder)) {
    const report = (route: string, problem: string) =>
      problems.push({ folder: route ? `${sub}/${route}` : sub, problem });
    const scan = scanSkills(join(folder, sub), limits);
    for (const { route, problem } of scan.problems) report(route, problem);
    for (const skill of scan.skills) {
      const listed = listedAs.get(skill.folder);
      if (skill.route) report(skill.route, 'misplaced');
      else if (listed !== skill.name) report('', listed === undefined ? 'name-taken' : 'no-name');
    }
  }
  return problems;
}
