import type { ComponentChildren } from 'preact';
import { Callout } from '../controls/callout.tsx';
import { classes } from '../controls/classes.ts';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { useLoad } from '../controls/hooks/use-load.ts';
import { Icon } from '../controls/icon.tsx';
import type { IconName } from '../controls/icon-names.ts';
import { feedbackAvailable } from '../feedback/feedback-receiver.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { pcText } from '../foundation/pc-text.ts';
import { isPcWindow } from '../foundation/platform.ts';
import { openTour } from '../tour/open-tour.ts';
import { goToStep } from './go-to-step.ts';
import { SetupCard } from './setup-card.tsx';

export function WelcomeCard({ onConnect }: { onConnect(): void }) {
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
