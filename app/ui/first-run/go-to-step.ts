import type { OnboardingStep } from '../../../common/settings/choices.ts';
import type { SettingsPatch } from '../../../common/settings/settings.ts';
import { takeSettings } from '../data/settings.ts';
import { rpc } from '../foundation/link/rpc.ts';

/** The card changes only when the step is saved, so a failure leaves it as it was. */
export async function goToStep(step: OnboardingStep, more?: SettingsPatch): Promise<void> {
  takeSettings(await rpc.call('settings.update', { ...more, onboarding: { step } }));
}
