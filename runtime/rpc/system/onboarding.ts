import { readOldProfileNote } from '../../../machine/companies/old-profile-note.ts';
import type { Handler } from '../registrar.ts';

export const resetOnboarding: Handler<'onboarding.reset'> = (_, { extras }) => {
  extras.onboarding.reset();
  return { ok: true };
};

export const getMovedData: Handler<'onboarding.movedData'> = (_, { services }) => ({
  moved: readOldProfileNote(services.paths.data) ?? null,
});

export const startOnboarding: Handler<'onboarding.start'> = (_, { extras }) => extras.onboarding.start();
