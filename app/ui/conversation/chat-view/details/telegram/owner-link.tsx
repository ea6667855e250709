import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { BridgeLinkCode, BridgeView } from '../../../../../../common/records/bridge.ts';
import { minuteMs } from '../../../../../../common/time/durations.ts';
import { Button } from '../../../../controls/button.tsx';
import { CopyBox } from '../../../../controls/copy-box.tsx';
import { useBusyAction } from '../../../../controls/hooks/use-busy-action.ts';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { showToast } from '../../../../controls/notices/toasts.ts';
import { timeOfDay } from '../../../../controls/time-texts.ts';
import { bridgeList } from '../../../../data/lists.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';

const codeLifeMs = 10 * minuteMs;

interface OwnerLinkProps {
  bridge: BridgeView;
  /** Buttons that stand beside its own. */
  children: ComponentChildren;
}

/** Makes the person's own Telegram account speak as the person, by a code that they send there. */
export function OwnerLink({ bridge: { id, owner, externalChatId }, children }: OwnerLinkProps) {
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
