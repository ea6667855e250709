import type { Handler } from '../registrar.ts';

export const listRequests: Handler<'security.requests'> = (_, { services }) => services.security.requests();

/** The gate itself looks at who is calling. */
export const answerRequest: Handler<'security.answer'> = ({ id, answer }, { services }) => {
  services.security.answer(id, answer);
  return { ok: true };
};

export const listOpenApps: Handler<'security.apps'> = (_, { services }) => services.computer.openApps();
