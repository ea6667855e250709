import { onboardingMethods } from '../../../common/methods/onboarding.ts';
import { registrar } from '../registrar.ts';
import { getMovedData, resetOnboarding, startOnboarding } from './onboarding.ts';

export const registerOnboardingRpc = registrar(onboardingMethods, {
  'onboarding.reset': { agent: 'setup', secure: true, run: resetOnboarding },
  'onboarding.movedData': { agent: 'setup', secure: true, run: getMovedData },
  'onboarding.start': { agent: 'setup', secure: true, run: startOnboarding },
});
