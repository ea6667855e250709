import './ask-dialog.css';
import './dialog-actions.css';
import { useMemo, useState } from 'preact/hooks';
import { Button } from '../button.tsx';
import { Checkbox, RadioRow } from '../choices/checkbox.tsx';
import { classes } from '../classes.ts';
import { TextInput } from '../fields/text-field.tsx';
import { pastedWords } from '../hooks/pasted-words.ts';
import { Verbatim } from '../verbatim.tsx';
import { type AskRequest, answerAsk, askRequest } from './ask.ts';
import { Dialog } from './dialog.tsx';

const cancel = () => answerAsk(undefined);

export function AskDialog() {
  const request = askRequest.value;
  // Each request gets a dialog of its own, with its own values and first focus.
  const key = useMemo(() => Symbol(), [request]);
  if (!request) return null;
  return (
    <Dialog key={key} open onClose={cancel} title={request.title} width={400}>
      <AskForm request={request} />
    </Dialog>
  );
}

function AskForm({ request }: { request: AskRequest }) {
  const { title, body, note, beside, given, choices, checks, field, confirmLabel, careful, danger } = request;
  const [text, setText] = useState(field?.value ?? '');
  const [choice, setChoice] = useState(request.choice ?? '');
  const [checked, setChecked] = useState<string[]>([]);
  const [isRead, setRead] = useState(false);
  const filled = danger ? 'danger-fill' : 'primary';

  function submit(event: Event): void {
    event.preventDefault();
    answerAsk({ text: choices ? choice : text, checked, isRead });
  }

  return (
    <form class="ask-form stack" onSubmit={submit}>
      {body && <p>{body}</p>}
      {given && <Verbatim text={given} label={title} onEnd={() => setRead(true)} />}
      {beside}
      {note && <p>{note}</p>}
      {choices && (
        <div class="stack" role="radiogroup" aria-label={title}>
          {choices.map(({ value, label, hint }) => (
            <RadioRow
              key={value}
              name="ask-choice"
              label={label}
              hint={hint}
              checked={value === choice}
              onChange={() => setChoice(value)}
            />
          ))}
        </div>
      )}
      {checks && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame of its own.
        <div class="ask-checks" role="group" aria-label={note ?? title}>
          {checks.map(({ value, label, hint }) => (
            <Checkbox
              key={value}
              label={label}
              hint={hint}
              checked={checked.includes(value)}
              onChange={(on) => setChecked(on ? [...checked, value] : checked.filter((other) => other !== value))}
            />
          ))}
        </div>
      )}
      {field && (
        <TextInput
          autofocus
          aria-label={field.label}
          maxChars={field.maxChars}
          value={text}
          onChange={setText}
          onFocus={(event) => event.currentTarget.select()}
          {...pastedWords((words) => field.onPasted?.(words))}
        />
      )}
      <div class={classes('actions', careful && 'careful')}>
        <Button large autofocus={careful} onClick={cancel}>
          Cancel
        </Button>
        <Button
          large
          type="submit"
          autofocus
          variant={careful ? 'secondary' : filled}
          disabled={choices ? !choice : field && !field.allowEmpty && !text.trim()}
        >
          {confirmLabel}
        </Button>
      </div>
    </form>
  );
}
