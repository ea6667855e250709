import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { maxLineSecrets } from '../../../common/chats/line-limits.ts';
import { Button, IconButton } from '../controls/button.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { Icon } from '../controls/icon.tsx';
import { draftOf, updateDraft } from '../data/drafts/drafts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import type { SecretRow } from './rows/row-rules.ts';
import { readyRows } from './rows/row-rules.ts';
import { SecretRows } from './rows/secret-rows.tsx';
import { useSecretRows } from './rows/use-secret-rows.ts';
import { SecretBandFoot, storedEncrypted } from './secret-band-foot.tsx';
import './chat-secret-band.css';

/** The values go to the vault; the draft gets only their ids. */
export function ChatSecretBand({ chatId, onLeave }: { chatId: string; onLeave(): void }) {
  const band = useRef<HTMLFieldSetElement>(null);
  const { rows, setRows, storeEach } = useSecretRows();
  const [problem, setProblem] = useState<string>();
  const [busy, run] = useBusyAction();
  const { ready, reason } = readyRows(rows, false);
  useLayoutEffect(() => band.current?.querySelector('textarea')?.focus(), []);

  async function capture({ id: clientId, name, value }: SecretRow): Promise<void> {
    const { id } = await rpc.call('secrets.capture', {
      conversationId: chatId,
      value,
      description: name.trim(),
      clientId,
    });
    updateDraft(chatId, { secrets: [...new Set([...draftOf(chatId).secrets, id])] });
  }

  async function attach(): Promise<void> {
    const room = maxLineSecrets - draftOf(chatId).secrets.length;
    if (reason) return setProblem(reason);
    if (ready.length > room)
      return setProblem(`A message carries at most ${maxLineSecrets} secrets – ${room} more fit.`);
    const { failure } = await storeEach(ready, capture);
    if (failure) setProblem(failure);
    else onLeave();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onLeave();
  }

  return (
    <fieldset ref={band} class="chat-secret-band" aria-label="Secret" onKeyDown={onKeyDown}>
      <div class="line">
        <Icon name="key" size={16} />
        <b class="grow">Secret</b>
        <IconButton
          icon="x"
          size="small"
          label="Leave secret mode"
          title="Back to the message (Esc)"
          onClick={onLeave}
        />
      </div>
      <SecretRows rows={rows} onChange={setRows} onEnter={() => run(attach)} />
      <div class="line wrap">
        <SecretBandFoot line={problem ? { text: problem, tone: 'error' } : storedEncrypted}>
          <Button variant="primary" disabled={ready.length === 0} busy={busy} onClick={() => run(attach)}>
            Attach
          </Button>
        </SecretBandFoot>
      </div>
    </fieldset>
  );
}
