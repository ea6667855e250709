import { Callout } from '../controls/callout.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { useLoad } from '../controls/hooks/use-load.ts';
import { Icon } from '../controls/icon.tsx';
import { feedbackAvailable } from '../feedback/feedback-receiver.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { openTour } from '../tour/open-tour.ts';
import { goToStep } from './go-to-step.ts';
import { SetupCard } from './setup-card.tsx';

export function WelcomeCard() {
  const [busy, run] = useBusyAction();
  const { data } = useLoad(
    async () => (canCall('onboarding.movedData') ? rpc.call('onboarding.movedData', {}) : undefined),
    [],
  );
  return (
    <SetupCard id="first-run-choice" title="Welcome to Tamsel" busy={busy}>
      <p class="lead">
        Tamsel is a team of AI agents that works for you on this computer with your files, apps and browser – in step 2
        you choose how much they may do without asking.
      </p>
      {data?.moved && (
        <Callout>
          <p role="status">Your old Tamsel data is kept in {data.moved.path}. Nothing was deleted.</p>
        </Callout>
      )}
      <button
        type="button"
        class="option boxed way"
        disabled={busy}
        onClick={() => run(() => goToStep('ai'), 'Could not continue')}
      >
        <span class="tile">
          <Icon name="users-three" />
        </span>
        <span class="grow">
          <b>Set up my team</b>
          <small>
            Connect an AI you already have – a ChatGPT or paid Claude plan, an API key or a local model – then say who
            you are.
          </small>
        </span>
        <Icon name="arrow-right" size={16} class="muted" />
      </button>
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
