import { onboardingSteps } from '../../../../common/settings/choices.ts';
import { asBeforeFreely, choice, section, toggle } from './builders.ts';

const step = choice(
  'step',
  asBeforeFreely,
  'The card that the first-run guide shows; done = none',
  onboardingSteps,
  'tour',
);
const formerSteps: unknown[] = ['team', 'voice'];

export const onboarding = section({
  key: 'onboarding',
  title: 'First run – how far you have come',
  keys: [
    toggle('completed', asBeforeFreely, 'The first run has been finished', false),
    { ...step, check: (value, path) => (formerSteps.includes(value) ? 'about' : step.check(value, path)) },
  ],
});
