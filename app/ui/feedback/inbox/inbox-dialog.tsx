import { Button } from '../../controls/button.tsx';
import { Sheet } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { inboxOpen } from './inbox-open.ts';
import { ReportList } from './report-list.tsx';
import { ReportPane } from './report-pane.tsx';
import { useInbox } from './use-inbox.ts';
import './inbox-dialog.css';

export function InboxDialog() {
  if (!canCall('feedback.inboxList')) return null;
  return (
    <Sheet open title="Feedback inbox" class="feedback-inbox" width={920} onClose={() => (inboxOpen.value = false)}>
      <Inbox />
    </Sheet>
  );
}

function Inbox() {
  const inbox = useInbox();
  const { selected, busy, note } = inbox;
  const blocked = busy || !selected;
  const mark = (as: 'done' | 'irrelevant' | null) => selected && inbox.mark(selected.id, as);
  return (
    <>
      <div class="columns">
        <ReportList inbox={inbox} />
        <ReportPane report={selected} />
      </div>
      <DialogActions message={note.text} tone={note.failed ? 'error' : 'default'}>
        {selected?.handled ? (
          <Button large disabled={busy} onClick={() => mark(null)}>
            Clear mark
          </Button>
        ) : (
          <>
            <Button large disabled={blocked} onClick={() => mark('irrelevant')}>
              Not relevant
            </Button>
            <Button large disabled={blocked} onClick={() => mark('done')}>
              Mark done
            </Button>
          </>
        )}
        <Button large danger disabled={blocked} onClick={() => selected && inbox.remove(selected.id)}>
          Delete
        </Button>
        <Button large variant="primary" busy={busy} onClick={inbox.refresh}>
          Refresh
        </Button>
      </DialogActions>
    </>
  );
}
