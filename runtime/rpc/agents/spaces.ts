import { spacesFor } from '../../visibility/company-lists.ts';
import { readerOfCall } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

export const listSpaces: Handler<'spaces.list'> = (_, context) => spacesFor(context.services, readerOfCall(context));

export const saveSpace: Handler<'spaces.save'> = (params, { services }) => services.agents.spaces.save({ ...params });

export const archiveSpace: Handler<'spaces.archive'> = ({ id }, { services }) => {
  services.agents.spaces.archive(id);
  return { ok: true };
};
