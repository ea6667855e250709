import type { OldProfileNote } from '../records/old-profile-note.ts';
import { method } from './method.ts';

export const onboardingMethods = {
  'onboarding.reset': method().takes('Shows the first-run cards again.'),
  'onboarding.movedData': method<{ moved: OldProfileNote | null }>().takesOnly(
    'Where earlier data was set aside, if any was.',
  ),
  'onboarding.start': method<{ conversationId: string }>().takesOnly(
    "Ends the first run and opens the Manager's chat.",
  ),
};
