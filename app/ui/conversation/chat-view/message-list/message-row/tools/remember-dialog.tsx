import { maxWritingReason } from '../../../../../../../common/written-limits.ts';
import { Button } from '../../../../../controls/button.tsx';
import { EmptyState, Loading } from '../../../../../controls/empty-state.tsx';
import { TextArea } from '../../../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../../../../controls/hooks/use-draft.ts';
import { useLoad } from '../../../../../controls/hooks/use-load.ts';
import { Dialog } from '../../../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../../../controls/layers/dialog-actions.tsx';
import { showToast } from '../../../../../controls/notices/toasts.ts';
import { hiddenKeys } from '../../../../../data/lines/hidden-keys.ts';
import { linePreview } from '../../../../../data/lines/line-preview.ts';
import { rpc } from '../../../../../foundation/link/rpc.ts';
import { rememberTarget } from '../../../../../foundation/page-signals.ts';
import './remember-dialog.css';

const close = () => (rememberTarget.value = null);

export function RememberDialog() {
  const line = rememberTarget.value;
  return (
    <Dialog open={line !== null} title="Remember why" width={440} onClose={close}>
      {line && <RememberLine key={line.id} id={line.id} body={line.body} />}
    </Dialog>
  );
}

/** What is kept replaces the reason that was kept before, so that one stands in the field. */
function RememberLine(line: { id: string; body: string }) {
  const { data, error } = useLoad(() => rpc.call('references.why', { messageId: line.id }), []);
  if (error) return <EmptyState>{error}</EmptyState>;
  return data ? <RememberForm {...line} kept={data.why} /> : <Loading />;
}

function RememberForm({ id, body, kept }: { id: string; body: string; kept: string | undefined }) {
  const reason = useDraftText(`remember.${id}`, kept);
  const [keeping, run] = useBusyAction();
  const why = reason.text.trim();

  function end(): void {
    reason.end();
    close();
  }

  async function keep(): Promise<void> {
    await rpc.call('references.remember', { messageId: id, why, whyKind: 'reason', keepExample: true });
    showToast({ title: 'Remembered' }, 2500);
    end();
  }

  return (
    <div class="remember-form stack">
      <blockquote>{linePreview(hiddenKeys({ kind: 'text', body }).masked, 240)}</blockquote>
      <TextArea label="Why did you write it like this?" maxChars={maxWritingReason} autofocus {...reason.field} />
      <DialogActions>
        <Button large onClick={end}>
          Cancel
        </Button>
        <Button
          large
          variant="primary"
          busy={keeping}
          disabled={!why || reason.text.length > maxWritingReason}
          onClick={() => run(keep, 'Not remembered')}
        >
          Keep
        </Button>
      </DialogActions>
    </div>
  );
}
