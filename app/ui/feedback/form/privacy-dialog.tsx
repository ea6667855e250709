import type { FeedbackReport } from '../../../../common/feedback/feedback-report.ts';
import { listText, presentTexts } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { privacyOpen } from './privacy-note.tsx';

const close = () => (privacyOpen.value = false);

/** What a person's report tells the maker, in their words. `false`: it tells nothing of them, or only agents' reports have it. */
const told: Record<keyof FeedbackReport, string | false> = {
  text: 'your text',
  dictated: 'whether you spoke it',
  images: 'the screenshot if you keep it',
  files: 'the photos and files you add',
  clientDiagnostics: 'the crash report if you keep it',
  createdAt: 'the time',
  view: 'which view was open',
  company: 'the folder name of a further company',
  appVersion: "the app's version",
  client: 'the kind, size and language of this window',
  os: 'your system and browser',
  diagnostics: 'recent warnings of the app if your settings add them',
  v: false,
  id: false,
  kind: false,
  fromAgent: false,
  task: false,
};

export function PrivacyDialog() {
  const secretsMasked = canCall('feedback.context') ? ', and so are your stored secrets while your PC answers' : '';
  return (
    <Dialog open={privacyOpen.value} title="Feedback privacy" width={480} onClose={close}>
      <div class="stack">
        <p>A report holds {listText(presentTexts(Object.values(told)))}. Agents see none of it.</p>
        <p>
          Paint becomes part of the picture: what lies under it is not sent. Keys, e-mail addresses and card numbers in
          your text are masked first{secretsMasked}. Pictures and files go as they are.
        </p>
        <p>
          The report is encrypted on this device, and only the Falwick team can open it. It leaves their mailbox the
          first time that they look there after 30 days.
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
