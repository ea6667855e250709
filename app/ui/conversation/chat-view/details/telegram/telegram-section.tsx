import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import {
  botTokenPattern,
  isPrivateTelegramChat,
  telegramChatIdPattern,
} from '../../../../../../common/bridges/telegram-forms.ts';
import { errorText } from '../../../../../../common/errors.ts';
import type { BridgeLinkCode, BridgeView } from '../../../../../../common/records/bridge.ts';
import { minuteMs } from '../../../../../../common/time/durations.ts';
import { Button } from '../../../../controls/button.tsx';
import { classes } from '../../../../controls/classes.ts';
import { CopyBox } from '../../../../controls/copy-box.tsx';
import { TextField } from '../../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import { useList } from '../../../../controls/hooks/use-list.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { ListHeading, ListRow } from '../../../../controls/layout/list-row.tsx';
import { showToast } from '../../../../controls/notices/toasts.ts';
import { Spinner } from '../../../../controls/spinner.tsx';
import { timeOfDay } from '../../../../controls/time-texts.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { useOnThisPc } from '../../../../data/company-pcs.ts';
import { bridgeList } from '../../../../data/lists.ts';
import { mayCall } from '../../../../data/may-change.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import './bridge-row.css';

const codeLifeMs = 10 * minuteMs;

export function TelegramSection({ chat }: { chat: Chat }) {
  const conversationId = chat.id;
  const { data, error, loading } = useList(bridgeList);
  const onThisPc = useOnThisPc();
  const [connecting, setConnecting] = useState(false);
  const bridges = data.filter((bridge) => bridge.conversationId === conversationId && bridge.status !== 'stopped');
  return (
    <section aria-label="Telegram">
      <ListHeading>Telegram{onThisPc}</ListHeading>
      {loading && <Spinner size={16} />}
      {error && <small role="status">{error}</small>}
      <ul>
        {bridges.map((bridge) => (
          <BridgeRow key={bridge.id} bridge={bridge} />
        ))}
      </ul>
      {connecting && <ConnectTelegramForm conversationId={conversationId} onClose={() => setConnecting(false)} />}
      {!connecting && mayCall(chat, 'bridges.connectTelegram') && (
        <ListRow icon="plugs" label="Connect Telegram" onClick={() => setConnecting(true)} />
      )}
    </section>
  );
}

function BridgeRow({ bridge }: { bridge: BridgeView }) {
  const { id, externalChatId, status } = bridge;
  const [busy, run] = useBusyAction();

  async function disconnect(): Promise<void> {
    const body = `Telegram chat ${externalChatId}`;
    const question = { title: 'Disconnect Telegram?', body, confirmLabel: 'Disconnect', danger: true };
    if (!(await confirmDialog(question))) return;
    await run(async () => {
      await rpc.call('bridges.disconnect', { id });
      bridgeList.drop(id);
    }, 'Could not disconnect');
  }

  return (
    <li class={classes('details-row bridge-row', status)} aria-label={`Telegram ${externalChatId}`}>
      <Icon name="plugs" />
      <div class="grow">
        <b>Telegram {externalChatId}</b>
        <small class="bridge-status">{bridgeStatusText(bridge)}</small>
        <OwnerLink bridge={bridge}>
          <Button variant="ghost" busy={busy} onClick={disconnect}>
            Disconnect
          </Button>
        </OwnerLink>
      </div>
    </li>
  );
}

function bridgeStatusText({ status, error }: BridgeView): string {
  if (status === 'connecting') return 'Connecting…';
  return status === 'connected' ? 'Connected' : (error ?? 'Error');
}

interface OwnerLinkProps {
  bridge: BridgeView;
  /** Buttons that stand beside its own. */
  children: ComponentChildren;
}

/** Makes the person's own Telegram account speak as the person, by a code that they send there. */
function OwnerLink({ bridge: { id, owner, externalChatId }, children }: OwnerLinkProps) {
  const [code, setCode] = useState<BridgeLinkCode>();
  const [expired, setExpired] = useState(false);
  const [busy, run] = useBusyAction();

  useEffect(() => {
    setExpired(false);
    const timer = code && setTimeout(() => setExpired(true), code.expiresAt - Date.now());
    return () => clearTimeout(timer);
  }, [code]);

  useEffect(() => {
    if (!code || !owner || owner.linkedAt < code.expiresAt - codeLifeMs) return;
    setCode(undefined);
    showToast({ title: 'Telegram linked' });
  }, [code, owner]);

  const makeCode = () =>
    run(async () => setCode(await rpc.call('bridges.linkOwner', { id })), 'Could not make a link code');
  /** Withdraws an unused code too. */
  const unlink = (failureTitle: string) =>
    run(async () => bridgeList.put(await rpc.call('bridges.unlinkOwner', { id })), failureTitle);

  async function confirmUnlink(): Promise<void> {
    const body = 'Messages from it will show as an external contact again.';
    const question = { title: 'Unlink your Telegram account?', body, confirmLabel: 'Unlink', danger: true };
    if (await confirmDialog(question)) await unlink('Could not unlink');
  }

  function cancel(): void {
    setCode(undefined);
    void unlink('Could not cancel the code');
  }

  const withButton = (label: string, onClick: () => unknown) => (
    <div class="line">
      <Button busy={busy} onClick={onClick}>
        {label}
      </Button>
      {children}
    </div>
  );
  // There is nothing to link, and unlinking would change nothing.
  if (isPrivateTelegramChat(externalChatId)) {
    return (
      <>
        <small>Messages from this private chat post as you, until you disconnect it.</small>
        <div class="line">{children}</div>
      </>
    );
  }
  if (owner) {
    return (
      <>
        <small>Linked to {owner.name} on Telegram: messages from that account post as you.</small>
        {withButton('Unlink', confirmUnlink)}
      </>
    );
  }
  if (code && !expired) {
    return (
      <>
        <CopyBox text={`/link ${code.code}`} />
        <small>
          Send /link {code.code} in this Telegram chat from your own account by {timeOfDay(code.expiresAt)}, as yourself
          (not as an anonymous admin). If you mistype it, send it again as a new message. The code works once.
        </small>
        {withButton('Cancel', cancel)}
      </>
    );
  }
  // Posts of a channel have no sender.
  if (externalChatId.startsWith('@')) return <div class="line">{children}</div>;
  return (
    <>
      <small>
        {code ? 'The code expired.' : 'Use this Telegram chat as your own device: your messages there post as you.'}
      </small>
      {withButton(code ? 'New code' : 'Link my Telegram', makeCode)}
    </>
  );
}

/** A field's problem stands under it, the call's above the buttons. */
type Problems = { botToken?: string; externalChatId?: string; call?: string };

interface ConnectTelegramFormProps {
  conversationId: string;
  onClose(): void;
}

function ConnectTelegramForm({ conversationId, onClose }: ConnectTelegramFormProps) {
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
