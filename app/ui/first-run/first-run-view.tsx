import { Page } from '../controls/layout/page.tsx';
import { settingsValue } from '../data/settings.ts';
import { AboutCard } from './about-card.tsx';
import { AiCard } from './ai-card.tsx';
import { WelcomeCard } from './welcome-card.tsx';
import './first-run.css';

/** The cards that lead a new company to its Manager's first chat. The step is a setting, so every device follows. */
export function FirstRunView() {
  const settings = settingsValue.value;
  if (!settings) return null;
  const { step } = settings.onboarding;
  const Step = step === 'tour' ? WelcomeCard : step === 'ai' ? AiCard : AboutCard;
  return (
    <Page key={step} narrow class="first-run">
      <Step settings={settings} />
    </Page>
  );
}
