import { useEffect, useState } from 'preact/hooks';
import { companyMadeToJoin } from '../companies/company-list.ts';
import { Page } from '../controls/layout/page.tsx';
import { settingsValue } from '../data/settings.ts';
import { AboutCard } from './about-card.tsx';
import { AiCard } from './ai-card.tsx';
import { WelcomeCard } from './welcome-card.tsx';
import './first-run.css';
import { Button } from '../controls/button.tsx';
import { Rows } from '../controls/layout/rows.tsx';
import { usePairing } from '../data/devices.ts';
import { JoinRow } from '../settings/devices/pairing/join-row.tsx';
import { SetupCard } from './setup-card.tsx';

/** Asked once: whoever goes back from the connect card has other plans. */
let askedToJoin = false;

/** The cards that lead a new company to its Manager's first chat. The step is a setting, so every device follows. */
export function FirstRunView() {
  const settings = settingsValue.value;
  const [isConnecting, setConnecting] = useState<boolean>();
  // It may wait for this person's yes, also after the page was opened anew.
  const hasAsked = usePairing()?.outgoing !== undefined;
  useEffect(() => {
    if (askedToJoin) return;
    askedToJoin = true;
    void companyMadeToJoin().then((company) => company && setConnecting(true));
  }, []);
  if (!settings) return null;
  const { step } = settings.onboarding;
  const isJoining = step === 'tour' && (isConnecting ?? hasAsked);
  const Step = step === 'ai' ? AiCard : AboutCard;
  return (
    <Page key={isJoining ? 'connect' : step} narrow class="first-run">
      {isJoining && <ConnectCard onBack={() => setConnecting(false)} />}
      {step === 'tour' && !isJoining && <WelcomeCard onConnect={() => setConnecting(true)} />}
      {step !== 'tour' && <Step settings={settings} />}
    </Page>
  );
}

/** Ends with the first run: this PC then has the settings of the company that it joined. */
function ConnectCard({ onBack }: { onBack(): void }) {
  const outgoing = usePairing()?.outgoing;
  return (
    <SetupCard id="first-run-connect" title="Connect to an existing company" plain busy={false}>
      <Rows>
        <JoinRow outgoing={outgoing} />
      </Rows>
      <div>
        <Button large onClick={onBack}>
          Back
        </Button>
      </div>
    </SetupCard>
  );
}
