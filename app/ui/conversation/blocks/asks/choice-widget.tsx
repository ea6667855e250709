import { asObject, asText } from '../../../../../common/json.ts';
import { Button } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { ControlLabel } from '../control-label.tsx';
import type { WidgetProps } from './widget.ts';
import { withToggled } from './widget.ts';

export function ChoiceWidget({ block, draftKey, noteTyped, submit, busy }: WidgetProps<'choice'>) {
  const { question, options, multi, allowOther } = block;
  const values = options.map(({ value }) => value);
  const read = (draft: unknown) => {
    // Earlier versions kept the picks alone.
    const { picks, typed } = Array.isArray(draft) ? { picks: draft, typed: '' } : asObject(draft);
    const picked = Array.isArray(picks) ? values.filter((value) => picks.includes(value)) : [];
    return { picks: picked, typed: allowOther ? asText(typed) : '' };
  };
  const [{ picks: picked, typed }, change] = useDraftState(`${draftKey}.picked`, read, noteTyped);
  const other = typed.trim();
  const send = () => submit(multi ? { choices: other ? [...picked, other] : picked } : { choice: other });

  /** Words beside it may go with the option, or be what the person first wanted to say in its place. */
  async function choose(value: string): Promise<void> {
    if ((await submit({ choice: value })) && other)
      (await import('./hand-back.ts')).showUnsent('Sent without what you had typed', other, draftKey);
  }

  const sendButton = (
    <Button
      variant={multi ? 'primary' : 'secondary'}
      busy={busy && multi}
      disabled={busy || (!other && picked.length === 0)}
      onClick={send}
    >
      Send
    </Button>
  );
  return (
    <>
      <InlineMarkdown text={question} class="question" />
      <div class="line wrap">
        {options.map(({ label, value, hint }, place) => (
          <Button
            key={place}
            role={multi ? 'checkbox' : undefined}
            aria-checked={multi ? picked.includes(value) : undefined}
            icon={picked.includes(value) ? 'check' : undefined}
            title={hint}
            disabled={busy}
            onClick={() =>
              multi ? change((draft) => ({ ...draft, picks: withToggled(draft.picks, value) })) : choose(value)
            }
          >
            <ControlLabel text={label} />
          </Button>
        ))}
        {allowOther ? (
          <div class="line other">
            <TextInput
              aria-label="Other"
              placeholder="Other"
              value={typed}
              disabled={busy}
              onChange={(text) => change((draft) => ({ ...draft, typed: text }))}
              onKeyDown={({ key }) => key === 'Enter' && other && send()}
            />
            {sendButton}
          </div>
        ) : (
          multi && sendButton
        )}
      </div>
    </>
  );
}
