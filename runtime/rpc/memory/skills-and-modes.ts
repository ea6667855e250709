import { throwNotFound } from '../../../common/errors.ts';
import type { Handler } from '../registrar.ts';

export const getSkills: Handler<'skills.list'> = ({ every }, { services: { skills } }) => {
  // The page asks right after it has saved a skill's file.
  skills.invalidate();
  return every ? skills.every() : skills.list();
};

export const openSkill: Handler<'skills.open'> = ({ id }, { services }) => services.skills.open(id);

export const writeSkill: Handler<'skills.save'> = ({ name, description, body, ownerAgentId, modes }, { services }) => {
  const skill = services.skills.save({ name, description, body, ownerAgentId, modes });
  services.bus.emit('skills.changed', {});
  return skill;
};

export const deleteSkill: Handler<'skills.delete'> = ({ name }, { services: { skills, bus } }) => {
  skills.invalidate();
  if (!skills.get(name)) throwNotFound('Skill', { name });
  skills.remove(name);
  bus.emit('skills.changed', {});
  return { ok: true };
};

export const getModes: Handler<'modes.list'> = (_, { services: { modes } }) => {
  // The page asks right after it has saved a mode's file.
  modes.invalidate();
  return modes.list();
};

export const writeMode: Handler<'modes.save'> = (fields, { services }) => services.modes.save({ ...fields });

export const deleteMode: Handler<'modes.delete'> = ({ key }, { services }) => ({
  ok: true,
  ...services.modes.remove(key),
});
