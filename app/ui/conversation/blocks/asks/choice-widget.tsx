import { useState } from 'preact/hooks';
import { Button } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { ControlLabel } from '../control-label.tsx';
import type { WidgetProps } from './widget.ts';
import { useDraftState, withToggled } from './widget.ts';

export function ChoiceWidget({ block, draftKey, noteTyped, submit, busy }: WidgetProps<'choice'>) {
  const { question, options, multi, allowOther } = block;
  const values = options.map(({ value }) => value);
  const read = (draft: unknown) => (Array.isArray(draft) ? values.filter((value) => draft.includes(value)) : []);
  const [picked, changePicked] = useDraftState(`${draftKey}.picked`, read, noteTyped);
  const [typed, setTyped] = useState('');
  const other = typed.trim();
  const send = () => submit(multi ? { choices: other ? [...picked, other] : picked } : { choice: other });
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
            onClick={() => (multi ? changePicked((picks) => withToggled(picks, value)) : submit({ choice: value }))}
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
              onChange={setTyped}
              onKeyDown={({ key, isComposing }) => key === 'Enter' && !isComposing && other && send()}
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
