import { Button, IconButton } from '../../controls/button.tsx';
import { closeFeedbackForm } from './open-feedback.ts';
import { savedText } from './saved-text.ts';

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
          {savedText()}
        </p>
        <Button large variant="primary" autofocus onClick={closeFeedbackForm}>
          Close
        </Button>
      </div>
    </section>
  );
}
