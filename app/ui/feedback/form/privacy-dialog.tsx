import { Button } from '../../controls/button.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { privacyOpen } from './privacy-note.tsx';

const close = () => (privacyOpen.value = false);

export function PrivacyDialog() {
  return (
    <Dialog open={privacyOpen.value} title="Feedback privacy" width={480} onClose={close}>
      <div class="stack">
        <p>
          A report holds your text, the screenshot if you keep it, the photos and files you add, the app's version, and
          the kind, size and language of this window. Agents see none of it.
        </p>
        <p>
          Paint becomes part of the picture: what lies under it is not sent. Keys, e-mail addresses and card numbers in
          your text are masked first, and so are your stored secrets while this page reaches your PC. Pictures and files
          go as they are.
        </p>
        <p>
          The report is encrypted on this device, and only the Falwick team can open it. What they have not fetched
          after 30 days is deleted.
        </p>
      </div>
      <DialogActions>
        <Button large variant="primary" autofocus onClick={close}>
          Close
        </Button>
      </DialogActions>
    </Dialog>
  );
}
