import { useRef, useState } from 'preact/hooks';
import { mergeSeparate } from '../../../../../common/text/merge-edits.ts';
import { Button } from '../../../controls/button.tsx';
import { TextAreaInput } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { keepsBothText, overtakenText, useTypedText } from '../../../controls/hooks/use-typed-text.ts';
import { coarsePointer } from '../../../foundation/layout.ts';

interface TextEditorProps {
  /** Unique in the page: what was typed is kept under it. */
  id: string;
  text: string;
  editable: boolean;
  /** Starts closed, and closes again after a save. */
  collapsed?: boolean;
  rows?: number;
  label: string;
  editLabel?: string;
  saveLabel: string;
  backLabel?: string;
  /** Null goes back to the text of the level below; `over` is the text that the person changed. Answers whether it worked. */
  onSave(text: string | null, over?: string): Promise<boolean>;
}

export function TextEditor(props: TextEditorProps) {
  const { id, text, editable, collapsed, rows = 12, label, editLabel, saveLabel, backLabel, onSave } = props;
  const field = useTypedText(`text:${id}`, text);
  const [wanted, setMode] = useState<'closed' | 'read' | 'edit'>(collapsed && !field.dirty ? 'closed' : 'edit');
  const [asking, setAsking] = useState(false);
  const [busy, run] = useBusyAction();
  const area = useRef<HTMLDivElement>(null);
  const mode = wanted === 'edit' && !editable ? 'read' : wanted;
  // The pressed button is about to go, or to be disabled.
  const focusText = () =>
    !coarsePointer.value && area.current?.querySelector('textarea')?.focus({ preventScroll: true });

  const isSeparate = mergeSeparate(field.base, field.value, text) !== undefined;

  async function save(next: string | null): Promise<void> {
    const { value, base } = field;
    // Where both are in the same lines, the person has seen the others' text below.
    const over = isSeparate ? base : text;
    if (await run(() => onSave(next, next === null ? undefined : over))) {
      field.settle(value);
      if (collapsed) setMode('closed');
      if (document.activeElement === document.body) focusText();
    }
    setAsking(false);
  }

  function cancel(): void {
    field.discard();
    if (collapsed) setMode('closed');
    else focusText();
  }

  return (
    <div class="stack" ref={area}>
      {mode !== 'closed' && (
        <TextAreaInput
          aria-label={label}
          rows={rows}
          spellcheck={false}
          readOnly={mode === 'read'}
          value={field.value}
          onChange={field.type}
        />
      )}
      {field.overtaken && !busy && (
        <small role="status" class="toned tone-warn">
          {isSeparate ? keepsBothText : overtakenText}
        </small>
      )}
      {field.overtaken && !busy && !isSeparate && (
        <details open>
          <summary>The text as it is now</summary>
          <pre>{text}</pre>
        </details>
      )}
      <div class="line wrap">
        {collapsed && mode !== 'edit' && (
          <Button onClick={() => setMode(mode === 'closed' ? 'read' : 'closed')}>
            {mode === 'closed' ? 'Show text' : 'Hide text'}
          </Button>
        )}
        {mode !== 'edit' && editable && editLabel && <Button onClick={() => setMode('edit')}>{editLabel}</Button>}
        {mode === 'edit' && (
          <Button
            variant="primary"
            busy={busy && !asking}
            disabled={busy || !field.dirty}
            onClick={() => save(field.value)}
          >
            <span class="ellipsis">{saveLabel}</span>
          </Button>
        )}
        {mode === 'edit' && (collapsed || field.dirty) && (
          <Button variant="ghost" disabled={busy} onClick={cancel}>
            {collapsed ? 'Cancel' : 'Discard changes'}
          </Button>
        )}
        {editable && backLabel && asking && (
          <Button danger busy={busy} onClick={() => save(null)}>
            Yes, go back
          </Button>
        )}
        {editable && backLabel && (
          <Button variant="ghost" disabled={busy} onClick={() => setAsking(!asking)}>
            {asking ? 'Keep it' : backLabel}
          </Button>
        )}
      </div>
    </div>
  );
}
