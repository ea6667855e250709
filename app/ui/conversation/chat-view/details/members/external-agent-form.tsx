import { useEffect, useRef, useState } from 'preact/hooks';
import { externalName } from '../../../../../../common/chats/external-ids.ts';
import { errorText } from '../../../../../../common/errors.ts';
import type { Result } from '../../../../../../common/methods/methods.ts';
import { maxOutsideName } from '../../../../../../common/written-limits.ts';
import { Button } from '../../../../controls/button.tsx';
import { writeClipboard } from '../../../../controls/clipboard.ts';
import { TextField } from '../../../../controls/fields/text-field.tsx';
import { runOrNotify, showToast } from '../../../../controls/notices/toasts.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { phoneHostPort } from '../../../../foundation/hosts.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { pcText } from '../../../../foundation/pc-text.ts';
import { isPcWindow, limitedApp } from '../../../../foundation/platform.ts';

/** Lets a program from outside into this chat, and shows its token this once. */
export function ExternalAgentForm({ chat, onClose }: { chat: Chat; onClose(): void }) {
  const [name, setName] = useState('');
  const [state, setState] = useState<{ busy?: true; error?: string; admitted?: Result<'chats.connectExternal'> }>({});
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => form.current?.querySelector('input')?.focus(), [state.admitted]);

  async function connect(event: Event): Promise<void> {
    event.preventDefault();
    if (state.busy || state.admitted || !name.trim()) return;
    setState({ busy: true });
    try {
      setState({ admitted: await rpc.call('chats.connectExternal', { conversationId: chat.id, name: name.trim() }) });
    } catch (error) {
      setState({ error: errorText(error) });
    }
  }

  return (
    <form ref={form} class="stack" onSubmit={connect}>
      {state.admitted ? (
        <Token {...state.admitted} onDone={onClose} />
      ) : (
        <>
          <TextField
            label="Name"
            hint="An agent outside this app joins this chat and can read its earlier messages. Agents here can @mention it; it never acts for you."
            problem={state.error}
            maxChars={maxOutsideName}
            value={name}
            onChange={setName}
          />
          <div class="line">
            <Button onClick={onClose}>Cancel</Button>
            <Button type="submit" variant="primary" disabled={!name.trim()} busy={state.busy}>
              Connect
            </Button>
          </div>
        </>
      )}
    </form>
  );
}

function Token({ memberId, token, onDone }: Result<'chats.connectExternal'> & { onDone(): void }) {
  const copy = () =>
    runOrNotify(() => writeClipboard(token).then(() => showToast({ title: 'Copied' })), 'Could not copy');
  return (
    <>
      <TextField
        label={`Token for ${externalName(memberId)}`}
        hint={`Shown only this once. The agent connects to ${ownSocketAddress() ?? pcText("this PC's /ws address")} and sends it as the token of its first message. From another computer it connects over the tailnet or the HTTPS address. It can read and write in this chat only and never approves anything.`}
        readOnly
        value={token}
        onChange={() => {}}
        onFocus={(event) => event.currentTarget.select()}
      />
      <div class="line">
        <Button icon="copy" onClick={copy}>
          Copy
        </Button>
        <Button variant="primary" onClick={onDone}>
          Done
        </Button>
      </div>
    </>
  );
}

/** Only a page that the runtime itself serves knows where that listens. */
function ownSocketAddress(): string | undefined {
  const served = !isPcWindow && !limitedApp && !phoneHostPort && /^https?:$/.test(location.protocol);
  return served ? `${location.origin.replace('http', 'ws')}/ws` : undefined;
}
