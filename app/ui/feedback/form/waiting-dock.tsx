import { Button, IconButton } from '../../controls/button.tsx';
import { closeFeedbackForm } from './open-feedback.ts';
import { savedOfflineText } from './saved-offline-text.ts';

/** The report is written, and there is no connection. */
export function WaitingDock() {
  return (
    <section class="feedback-dock" aria-label="Feedback">
      <div class="line">
        <IconButton
          icon="arrow-down"
          label="Close – your report is kept"
          title="Close (Esc) – your report is kept"
          onClick={closeFeedbackForm}
        />
        <p class="grow" role="status">
          {savedOfflineText()}
        </p>
        <Button large variant="primary" autofocus onClick={closeFeedbackForm}>
          Close
        </Button>
      </div>
    </section>
  );
}
