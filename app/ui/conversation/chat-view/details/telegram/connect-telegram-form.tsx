import { useEffect, useRef, useState } from 'preact/hooks';
import { botTokenPattern, telegramChatIdPattern } from '../../../../../../common/bridges/telegram-forms.ts';
import { errorText } from '../../../../../../common/errors.ts';
import { Button } from '../../../../controls/button.tsx';
import { TextField } from '../../../../controls/fields/text-field.tsx';
import { bridgeList } from '../../../../data/lists.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';

/** A field's problem stands under it, the call's above the buttons. */
type Problems = { botToken?: string; externalChatId?: string; call?: string };

interface ConnectTelegramFormProps {
  conversationId: string;
  onClose(): void;
}

export function ConnectTelegramForm({ conversationId, onClose }: ConnectTelegramFormProps) {
  const [botToken, setBotToken] = useState('');
  const [externalChatId, setExternalChatId] = useState('');
  const [state, setState] = useState<{ busy?: true; problems?: Problems }>({});
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => form.current?.querySelector('input')?.focus(), []);
  const given = { botToken: botToken.trim(), externalChatId: externalChatId.trim() };

  async function connect(event: Event): Promise<void> {
    event.preventDefault();
    if (state.busy || !given.botToken || !given.externalChatId) return;
    const problems = telegramFormProblems(given);
    setState(problems ? { problems } : { busy: true });
    if (problems) return;
    try {
      bridgeList.put(await rpc.call('bridges.connectTelegram', { conversationId, ...given }));
      onClose();
    } catch (error) {
      setState({ problems: { call: errorText(error) } });
    }
  }

  return (
    <form ref={form} class="stack" onSubmit={connect}>
      <TextField
        label="Bot token"
        hint="Create a bot with @BotFather and paste its token (for groups, also turn off its privacy with /setprivacy)."
        problem={state.problems?.botToken}
        type="password"
        spellcheck={false}
        value={botToken}
        onChange={setBotToken}
      />
      <TextField
        label="Chat id"
        hint="Message @userinfobot in Telegram to see your chat id; group ids start with -100."
        problem={state.problems?.externalChatId}
        placeholder="Number or @channel"
        spellcheck={false}
        value={externalChatId}
        onChange={setExternalChatId}
      />
      {state.problems?.call && <small role="alert">{state.problems.call}</small>}
      <div class="line">
        <Button onClick={onClose}>Cancel</Button>
        <Button type="submit" variant="primary" disabled={!given.botToken || !given.externalChatId} busy={state.busy}>
          Connect
        </Button>
      </div>
    </form>
  );
}

function telegramFormProblems({
  botToken,
  externalChatId,
}: Record<'botToken' | 'externalChatId', string>): Problems | undefined {
  if (!botTokenPattern.test(botToken)) return { botToken: 'Paste the full bot token from @BotFather.' };
  if (telegramChatIdPattern.test(externalChatId)) return undefined;
  return { externalChatId: 'Enter a numeric chat id or an @channel name.' };
}
