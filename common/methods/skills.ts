import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import type { ListedMode, Mode } from '../records/mode.ts';
import { minTiers, modeCategories, modeWorkspaces, qualifiedTiers } from '../records/mode.ts';
import type { OpenedSkill, SkillInfo } from '../records/skill.ts';
import { isSkillKey } from '../records/skill.ts';
import { maxSkillPurpose } from '../written-limits.ts';
import { reading, repeatable } from './method.ts';

const skillName = is
  .text(64)
  .map((name, key) => (isSkillKey(name) ? name : rejectParam(key, 'a lowercase-hyphen skill name')));
const skillId = is.text(64).map((id, key) => (/^[0-9a-f]{64}$/.test(id) ? id : rejectParam(key, 'a skill id')));

export const skillMethods = {
  'skills.list': reading<SkillInfo[]>().takes('Lists the skills by name; with every, each copy on disk.', {
    every: is.boolean.maybe(),
  }),
  'skills.open': reading<OpenedSkill>().takesOnly('One copy of a skill with its text.', { id: skillId }),
  'skills.save': repeatable<SkillInfo>().takesOnly(
    "Writes a skill of the company, or with ownerAgentId an agent's own.",
    {
      name: skillName,
      description: is.text(maxSkillPurpose).words(),
      body: is.words(200_000),
      ownerAgentId: is.id.maybe(),
      modes: is.texts(30, 64).maybe(),
    },
  ),
  'skills.delete': repeatable<{ ok: true }>().takes('Deletes a skill with its folder.', {
    name: skillName.about('Or the id of a copy, where several have the name.'),
  }),

  'modes.list': reading<ListedMode[]>().takes(
    "Lists the built-in modes and the company's own. A problem says why a mode's file is not used.",
  ),
  'modes.save': repeatable<{ mode: Mode; unknownSkills: string[] }>().takesOnly(
    'Creates or changes a mode of the company. Left-out fields keep their values, or take those of the mode from.',
    {
      key: is.text(64),
      from: is.text(64).maybe(),
      name: is.text(60).maybe(),
      description: is.text(500).maybe().words(),
      instructions: is.words(20_000).maybe(),
      skills: is.texts(40, 64).maybe(),
      tools: is.texts(40, 64).maybe(),
      category: is.oneOf(modeCategories).maybe(),
      workspace: is.oneOf(['', ...modeWorkspaces]).maybe(),
      verifier: is.text(500, { allowEmpty: true }).maybe().words(),
      minTier: is.oneOf(minTiers).maybe(),
      qualifiedTier: is.oneOf(['', ...qualifiedTiers]).maybe(),
    },
  ),
  'modes.delete': repeatable<{ ok: true; restored: boolean }>().takesOnly(
    'Deletes a mode of the company; a built-in mode of that key stands again.',
    { key: is.text(64) },
  ),
};
