import { spaceInPersonScopes } from '../../visibility/visible-agents.ts';
import { personCallerOf } from '../callers/person-caller.ts';
import type { Handler } from '../registrar.ts';

export const listSpaces: Handler<'spaces.list'> = (_, context) => {
  const person = personCallerOf(context);
  return context.services.agents.spaces.list().filter(({ id }) => !person || spaceInPersonScopes(person, id));
};

export const saveSpace: Handler<'spaces.save'> = (params, { services }) => services.agents.spaces.save({ ...params });

export const archiveSpace: Handler<'spaces.archive'> = ({ id }, { services }) => {
  services.agents.spaces.archive(id);
  return { ok: true };
};
