import { paidUseBlocked } from '../../../common/models/accounts/team-readiness.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { Button } from '../controls/button.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { DialogActions } from '../controls/layers/dialog-actions.tsx';
import { Rows } from '../controls/layout/rows.tsx';
import { accountList, modelList } from '../data/models.ts';
import { pcText } from '../foundation/pc-text.ts';
import { PaidUseRow } from '../settings/models/paid-use-row.tsx';
import { ModelSetupList } from '../settings/models/setup-list/model-setup-list.tsx';
import { aiReadiness, paidUseMissing } from './ai-readiness.ts';
import { goToStep } from './go-to-step.ts';
import { SetupCard } from './setup-card.tsx';

const statusTexts = {
  none: 'Continue needs one AI that answers.',
  unsigned: 'No AI is signed in yet – your team cannot answer until one is.',
  ready: '',
};

export function AiCard({ settings }: { settings: Settings }) {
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
