import type { ComponentChildren } from 'preact';
import { useEffect, useId, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { Button } from '../button.tsx';
import { useBusyAction } from '../hooks/use-busy-action.ts';
import type { Tone } from '../tone.ts';
import { DialogActions } from './dialog-actions.tsx';

interface DialogFormProps {
  /** Stands beside the buttons, where a failure takes its place until something is typed. */
  note?: string;
  tone?: Tone;
  confirmLabel: string;
  disabled?: boolean;
  /** A further button before the others. */
  action?: ComponentChildren;
  onConfirm(): Promise<unknown>;
  onClose(): void;
  children: ComponentChildren;
}

/** A form that fills a dialog, and closes it when it has done its work. */
export function DialogForm(props: DialogFormProps) {
  const { note = '', tone = 'default', confirmLabel, disabled, action, onConfirm, onClose, children } = props;
  const formId = useId();
  const [failure, setFailure] = useState('');
  const [busy, run] = useBusyAction();
  const shown = useRef(true);
  useEffect(() => () => void (shown.current = false), []);

  /** Another dialog may stand here by now. */
  function finish(): void {
    if (shown.current) onClose();
  }

  function submit(event: Event & { currentTarget: HTMLFormElement }): void {
    event.preventDefault();
    // A field that says what is wrong with it holds the form back.
    if (disabled || [...event.currentTarget.elements].some(isRefused)) return;
    setFailure('');
    void run(() => onConfirm().then(finish, (error) => setFailure(errorText(error))));
  }

  return (
    <form id={formId} class="stack" noValidate onSubmit={submit} onInput={() => setFailure('')}>
      {children}
      <DialogActions message={failure || note} tone={failure ? 'error' : tone}>
        {action}
        <Button large onClick={onClose}>
          Cancel
        </Button>
        <Button large type="submit" form={formId} variant="primary" busy={busy} disabled={disabled}>
          {confirmLabel}
        </Button>
      </DialogActions>
    </form>
  );
}

function isRefused(field: Element): boolean {
  return 'validity' in field && (field as HTMLInputElement).validity.customError;
}
