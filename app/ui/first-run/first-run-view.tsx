import './first-run.css';
import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { paidUseBlocked } from '../../../common/models/accounts/team-readiness.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { companyMadeToJoin } from '../companies/company-list.ts';
import { Button } from '../controls/button.tsx';
import { Callout } from '../controls/callout.tsx';
import { classes } from '../controls/classes.ts';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { useLoad } from '../controls/hooks/use-load.ts';
import { Icon } from '../controls/icon.tsx';
import type { IconName } from '../controls/icon-names.ts';
import { DialogActions } from '../controls/layers/dialog-actions.tsx';
import { Page } from '../controls/layout/page.tsx';
import { Rows } from '../controls/layout/rows.tsx';
import { usePairing } from '../data/devices.ts';
import { accountList, modelList } from '../data/models.ts';
import { settingsValue } from '../data/settings.ts';
import { feedbackAvailable } from '../feedback/feedback-receiver.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { pcText } from '../foundation/pc-text.ts';
import { isPcWindow } from '../foundation/platform.ts';
import { JoinRow } from '../settings/devices/pairing/join-row.tsx';
import { PaidUseRow } from '../settings/models/paid-use-row.tsx';
import { ModelSetupList } from '../settings/models/setup-list/model-setup-list.tsx';
import { openTour } from '../tour/open-tour.ts';
import { AboutCard } from './about-card.tsx';
import { aiReadiness, paidUseMissing } from './ai-readiness.ts';
import { goToStep } from './go-to-step.ts';
import { SetupCard } from './setup-card.tsx';

/** Asked once: whoever goes back from the connect card has other plans. */
let askedToJoin = false;

const statusTexts = {
  none: 'Continue needs one AI that answers.',
  unsigned: 'No AI is signed in yet – your team cannot answer until one is.',
  ready: '',
};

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

function WelcomeCard({ onConnect }: { onConnect(): void }) {
  const [busy, run] = useBusyAction();
  const { data } = useLoad(
    async () => (canCall('onboarding.movedData') ? rpc.call('onboarding.movedData', {}) : undefined),
    [],
  );
  return (
    <SetupCard id="first-run-choice" title="Welcome to Tamsel" busy={busy}>
      <p class="lead">
        {pcText(
          'Tamsel is a team of AI agents that works for you on this computer with your files, apps and browser – in step 2 you choose how much they may do without asking.',
        )}
      </p>
      {data?.moved && (
        <Callout>
          <p role="status">Your old Tamsel data is kept in {data.moved.path}. Nothing was deleted.</p>
        </Callout>
      )}
      <Way
        primary
        icon="users-three"
        title="Set up my team"
        disabled={busy}
        onClick={() => run(() => goToStep('ai'), 'Could not continue')}
      >
        Connect an AI you already have – a ChatGPT or paid Claude plan, an API key or a local model – then say who you
        are.
      </Way>
      {isPcWindow && canCall('remote.connect') && (
        <Way icon="monitor" title="Connect to an existing company" disabled={busy} onClick={onConnect}>
          {pcText('Enter My ID to make this PC one of your own – or the Company ID to join as a colleague.')}
        </Way>
      )}
      {feedbackAvailable() && (
        <div>
          <button type="button" class="link line touch-target" onClick={() => openTour()}>
            <Icon name="play" size={14} />
            Watch how it works
          </button>
        </div>
      )}
    </SetupCard>
  );
}

interface WayProps {
  icon: IconName;
  title: string;
  primary?: boolean;
  disabled: boolean;
  onClick(): unknown;
  children: ComponentChildren;
}

function Way({ icon, title, primary, disabled, onClick, children }: WayProps) {
  return (
    <button type="button" class={classes('option boxed way', primary && 'first')} disabled={disabled} onClick={onClick}>
      <span class="tile">
        <Icon name={icon} />
      </span>
      <span class="grow">
        <b>{title}</b>
        <small>{children}</small>
      </span>
      <Icon name="arrow-right" size={16} class="muted" />
    </button>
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

function AiCard({ settings }: { settings: Settings }) {
  const [goingBack, runBack] = useBusyAction();
  const [goingOn, runOn] = useBusyAction();
  const busy = goingBack || goingOn;
  const readiness = aiReadiness(accountList.value, modelList.value);
  const asksForPaidUse = paidUseBlocked(accountList.value, settings.routing);
  const status = statusTexts[readiness] || (asksForPaidUse ? paidUseMissing : '');
  return (
    <SetupCard id="first-run-ai" title="AI" step={1} busy={busy}>
      <p class="lead">Which AI do you have? One is enough to start.</p>
      <ModelSetupList connections />
      {asksForPaidUse && (
        <Rows>
          <PaidUseRow />
        </Rows>
      )}
      <div class="stack">
        <small>
          <b>Where your content goes:</b> Your messages and whatever agents read for a task – files, images, web pages –
          go to the AI you connect: OpenAI (ChatGPT plan), Anthropic (Claude plan), Google (Google plan) or your API
          service. A model server you run yourself receives them instead.
        </small>
        <small>
          <b>Dictation and calls:</b>{' '}
          {pcText(
            "With a ChatGPT plan connected, recordings go to OpenAI, which keeps a copy – even if you work with Claude. Without one, this computer transcribes them; if it can't, a connected AI may get the audio. You can change this in Settings › Models.",
          )}
        </small>
      </div>
      <DialogActions message={status} tone="default">
        <Button
          large
          busy={goingBack}
          disabled={busy}
          onClick={() => runBack(() => goToStep('tour'), 'Could not go back')}
        >
          Back
        </Button>
        <Button
          large
          variant="primary"
          busy={goingOn}
          disabled={busy || readiness === 'none'}
          onClick={() => runOn(() => goToStep('about'), 'Could not continue')}
        >
          {readiness === 'unsigned' ? 'Continue without AI' : 'Continue'}
        </Button>
      </DialogActions>
    </SetupCard>
  );
}
