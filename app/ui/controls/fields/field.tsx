import './field.css';
import type { ComponentChildren } from 'preact';
import { useId } from 'preact/hooks';

export interface FieldTexts {
  label: ComponentChildren;
  hint?: ComponentChildren;
  /** Stands in the hint's place. */
  problem?: string;
}

/** What ties a control to its field's texts; spread it on the control. */
interface FieldControl {
  id: string;
  'aria-describedby'?: string;
  'aria-invalid'?: true;
}

/** The label above a control, the help or the problem below it. */
export function Field({
  label,
  hint,
  problem,
  children,
}: FieldTexts & { children(control: FieldControl): ComponentChildren }) {
  const id = useId();
  const note = problem || hint;
  const noteId = note ? `${id}-note` : undefined;
  return (
    <div class="field">
      <label for={id}>{label}</label>
      {children({ id, 'aria-describedby': noteId, 'aria-invalid': problem ? true : undefined })}
      {note && (
        <small id={noteId} role={problem ? 'alert' : undefined}>
          {note}
        </small>
      )}
    </div>
  );
}
