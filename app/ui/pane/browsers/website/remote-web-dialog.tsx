import { useLayoutEffect, useRef } from 'preact/hooks';
import type { SideTabState } from '../../../../../common/records/live-view.ts';
import { Button } from '../../../controls/button.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';

interface RemoteWebDialogProps {
  dialog: NonNullable<SideTabState['dialog']>;
  pc: string;
  onAnswer(answer: 'accept' | 'dismiss'): void;
}

/** What a website asks its person. The page stands still until it is answered. */
export function RemoteWebDialog({ dialog: { type, message }, pc, onAnswer }: RemoteWebDialogProps) {
  const box = useRef<HTMLDivElement>(null);
  // Keys that were on their way to the page must press no button here.
  useLayoutEffect(() => {
    if (box.current?.parentElement?.contains(document.activeElement)) box.current.focus();
  }, []);
  const title = `The page on ${pc} asks`;
  return (
    <div class="page-dialog" role="alertdialog" aria-label={title} tabIndex={-1} ref={box}>
      <div>
        <b>{title}</b>
        <p>{message || (type === 'beforeunload' ? 'Leave this page?' : 'The page asks for an answer.')}</p>
        <DialogActions>
          {type !== 'alert' && <Button onClick={() => onAnswer('dismiss')}>Cancel</Button>}
          <Button variant="primary" onClick={() => onAnswer('accept')}>
            OK
          </Button>
        </DialogActions>
      </div>
    </div>
  );
}
