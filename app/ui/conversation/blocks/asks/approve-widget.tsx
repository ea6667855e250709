import { useId, useLayoutEffect } from 'preact/hooks';
import type { Money } from '../../../../../common/blocks/block.ts';
import { amountText } from '../../../../../common/blocks/values/amounts.ts';
import { Button } from '../../../controls/button.tsx';
import type { TextInputProps } from '../../../controls/fields/text-field.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { InlineMarkdown, MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { Tag } from '../../../controls/tag.tsx';
import type { WidgetProps } from './widget.ts';

export function ApproveWidget({
  block: { action, amount, risk, details },
  submit,
  busy,
  ...asked
}: WidgetProps<'approve'>) {
  const [note, changeNote] = useDraftState(`${asked.draftKey}.note`, readNote, asked.noteTyped);
  const setNote = (text: string) => changeNote(() => text);
  const send = (approved: boolean) => submit(note?.trim() ? { approved, note: note.trim() } : { approved });
  return (
    <>
      <div class="line wrap">
        <InlineMarkdown text={action} class="question" />
        {risk === 'medium' && <Tag tone="warn">Medium risk</Tag>}
        {risk === 'high' && <Tag tone="error">High risk</Tag>}
      </div>
      {amount && <p class="amount">{shownAmount(amount)}</p>}
      {details && <MarkdownView text={details} class="muted" />}
      {note !== undefined && <NoteInput value={note} disabled={busy} onChange={setNote} />}
      <div class="line wrap">
        <Button large variant="primary" busy={busy} onClick={() => send(true)}>
          Yes
        </Button>
        <Button large disabled={busy} onClick={() => send(false)}>
          No
        </Button>
        {note === undefined && (
          <Button large variant="ghost" disabled={busy} onClick={() => setNote('')}>
            Add note
          </Button>
        )}
      </div>
    </>
  );
}

function readNote(draft: unknown): string | undefined {
  return typeof draft === 'string' ? draft : undefined;
}

function NoteInput(input: TextInputProps) {
  const id = useId();
  useLayoutEffect(() => document.getElementById(id)?.focus(), []);
  return <TextInput id={id} aria-label="Note" placeholder="Note" {...input} />;
}

/** Never rounded: the person approves the amount that they read. */
function shownAmount(amount: Money | string): string {
  const { value, currency = '' } = typeof amount === 'string' ? {} : amount;
  // The browser would take "POUNDS" for a currency called POU.
  const format = { style: 'currency', currency, maximumFractionDigits: 20 } as const;
  return (/^[a-z]{3}$/i.test(currency) && value?.toLocaleString('en-US', format)) || amountText(amount);
}
