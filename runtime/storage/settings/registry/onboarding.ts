import { onboardingSteps } from '../../../../common/settings/choices.ts';
import { choice, toggle } from './builders.ts';
import type { SectionDefinition } from './definitions.ts';

const step = choice('step', 'The card that the first-run guide shows; done = none', onboardingSteps, 'tour');
const formerSteps: unknown[] = ['team', 'voice'];

export const onboarding: SectionDefinition = {
  key: 'onboarding',
  title: 'First run – how far you have come',
  keys: [
    toggle('completed', 'The first run has been finished', false),
    { ...step, check: (value, path) => (formerSteps.includes(value) ? 'about' : step.check(value, path)) },
  ],
};
