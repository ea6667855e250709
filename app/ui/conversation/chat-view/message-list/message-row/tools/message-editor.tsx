import { pastedIn } from '../../../../../../../common/dictation/pasted-text.ts';
import { asText } from '../../../../../../../common/json.ts';
import { Button } from '../../../../../controls/button.tsx';
import { pastedWords } from '../../../../../controls/hooks/pasted-words.ts';
import { useAutosize } from '../../../../../controls/hooks/use-autosize.ts';
import { useBusyAction } from '../../../../../controls/hooks/use-busy-action.ts';
import { overtakenText } from '../../../../../controls/hooks/use-typed-text.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { editDraftKey, readWidgetDraft, writeWidgetDraft } from '../../../../../data/storage/widget-drafts.ts';
import { coarsePointer } from '../../../../../foundation/layout.ts';
import { rpc } from '../../../../../foundation/link/rpc.ts';
import { modKeyPrefix } from '../../../../../foundation/platform.ts';
import { draftProblem } from '../../../composer/draft-problem.ts';
import './message-editor.css';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';

export function MessageEditor({ message, onDone }: { message: Line; onDone(): void }) {
  const key = editDraftKey(message.id);
  const pastedKey = `${key}.pasted`;
  // Until the person types, it follows the line, which they may have edited on another device.
  const [typed, setTyped] = useState(() => asText(readWidgetDraft(key)) || undefined);
  const baseKey = `${key}.base`;
  const [base, setBase] = useState(() => (typed && asText(readWidgetDraft(baseKey))) || undefined);
  const text = typed ?? message.body;
  const pasted = useRef(pastedIn(text, readWidgetDraft(pastedKey)).map(({ start, end }) => text.slice(start, end)));
  const [saving, run] = useBusyAction();
  const field = useRef<HTMLTextAreaElement>(null);
  const body = text.trim();
  const problem = draftProblem({ text, attachments: [] });
  useAutosize(field, [text]);
  useLayoutEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(text.length, text.length);
  }, []);

  function type(next: string): void {
    if (typed === undefined) {
      setBase(message.body);
      writeWidgetDraft(baseKey, message.body);
    }
    setTyped(next);
    writeWidgetDraft(key, next);
    writeWidgetDraft(pastedKey, pasted.current.length > 0 ? pastedIn(next, pasted.current) : undefined);
  }

  function close(): void {
    writeWidgetDraft(key, undefined);
    writeWidgetDraft(baseKey, undefined);
    writeWidgetDraft(pastedKey, undefined);
    onDone();
  }

  async function save(): Promise<void> {
    if (!body || problem) return;
    const edit = () => rpc.call('messages.edit', { id: message.id, body, pasted: pasted.current });
    if (body === message.body.trim() || (await run(edit, 'Message not changed'))) close();
  }

  function onKeyDown(event: KeyboardEvent): void {
    const saves = event.key === 'Enter' && (event.ctrlKey || event.metaKey);
    if (!(saves || event.key === 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    if (saves) void save();
    else close();
  }

  return (
    <div class="message-editor no-swipe">
      <textarea
        ref={field}
        rows={1}
        aria-label="Edit message"
        value={text}
        readOnly={saving}
        onInput={(event) => type(event.currentTarget.value)}
        {...pastedWords((words) => pasted.current.push(words))}
        onKeyDown={onKeyDown}
      />
      {base !== undefined && base !== message.body && !saving && (
        <small role="status" class="toned tone-warn">
          {overtakenText}
        </small>
      )}
      {problem && (
        <small role="alert" class="toned tone-error">
          {problem}
        </small>
      )}
      <div class="line">
        <small class="grow">{!coarsePointer.value && `Esc to cancel · ${modKeyPrefix}Enter to save`}</small>
        <Button variant="ghost" onClick={close}>
          Cancel
        </Button>
        <Button variant="primary" busy={saving} disabled={!body || problem !== undefined} onClick={save}>
          Save
        </Button>
      </div>
    </div>
  );
}
