import { spaceInPersonScopes } from '../../visibility/visible-agents.ts';
import { colleagueCallerOf } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

export const listSpaces: Handler<'spaces.list'> = (_, context) => {
  const colleague = colleagueCallerOf(context);
  return context.services.agents.spaces.list().filter(({ id }) => !colleague || spaceInPersonScopes(colleague, id));
};

export const saveSpace: Handler<'spaces.save'> = (params, { services }) => services.agents.spaces.save({ ...params });

export const archiveSpace: Handler<'spaces.archive'> = ({ id }, { services }) => {
  services.agents.spaces.archive(id);
  return { ok: true };
};
