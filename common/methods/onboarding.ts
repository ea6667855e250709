import type { OldProfileNote } from '../records/old-profile-note.ts';
import { repeatable } from './method.ts';

export const onboardingMethods = {
  'onboarding.reset': repeatable().takes('Shows the first-run cards again.'),
  'onboarding.movedData': repeatable<{ moved: OldProfileNote | null }>().takesOnly(
    'Where earlier data was set aside, if any was.',
  ),
  'onboarding.start': repeatable<{ conversationId: string }>().takesOnly(
    "Ends the first run and opens the Manager's chat.",
  ),
};
