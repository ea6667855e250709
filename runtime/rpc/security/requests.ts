import type { Handler } from '../registrar.ts';

export const listRequests: Handler<'security.requests'> = (_, { services }) => services.security.requests();

/** The gate itself looks at who is calling. */
export const answerRequest: Handler<'security.answer'> = ({ id, answer }, { services }) => {
  services.security.answer(id, answer);
  return { ok: true };
};

/** The names come from the window lister of computer use. It is not built yet, and a PC without one lists none. */
export const listOpenApps: Handler<'security.apps'> = () => [];
