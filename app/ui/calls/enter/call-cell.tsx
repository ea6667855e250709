import { useEffect, useState } from 'preact/hooks';
import { IconButton } from '../../controls/button.tsx';
import { type RunAction, useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { lazyView } from '../../controls/lazy.tsx';
import type { Chat } from '../../data/chats/chat-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { isCallRoom } from '../recent/call-chats.ts';
import { callInChat, callRequest, liveCallIn, liveCalls } from '../state/call-store.ts';
import { startCall } from '../state/start-call.ts';
import { CallCard } from './call-card.tsx';
import { chatCallable, endCallVoice, joinOrStartCall, takeCall } from './enter-call.ts';

const LazyCallSheet = lazyView(async () => (await import('../sheet/call-sheet.tsx')).CallSheet);

/** The way from a chat's header into its call, and out of it. */
export function CallCell({ chat }: { chat: Chat }) {
  const [busy, run] = useBusyAction();
  const { button, popover } = usePopover('dialog');
  liveCalls.use();
  useCallRequest(chat, run);
  const call = liveCallIn(chat.id);
  const rings = call?.state === 'ringing';
  // Whatever became of the call: whoever speaks can end that.
  if (isVoiceActive(chat.id)) return <EndVoiceButton chat={chat} />;
  if (!chatCallable(chat)) return null;

  const isLive = call && (!rings || (call.until ?? 0) > Date.now());
  const opensSheet = !isLive && !isCallRoom(chat);
  const label = opensSheet ? 'Call' : isLive && rings ? 'Answer' : 'Join';
  const enter = async () => {
    if (isLive && rings) await takeCall(chat.id, call.callId, call.calledBy !== undefined);
    else await joinOrStartCall(chat.id, isLive ? call.callId : undefined);
  };
  return (
    <>
      <IconButton
        class="frame-header-button"
        icon="phone"
        iconSize={compactLayout.value ? 20 : 18}
        label={label}
        busy={busy}
        {...(opensSheet ? button : { onClick: () => run(enter, 'Call not started') })}
      />
      {popover.open && <LazyCallSheet {...popover} chat={chat} />}
    </>
  );
}

/** Whoever leads to a chat may ask that it be called. */
function useCallRequest(chat: Chat, run: RunAction): void {
  const isWanted = callRequest.value === chat.id;
  useEffect(() => {
    if (!isWanted) return;
    callRequest.value = undefined;
    if (chatCallable(chat) && !isVoiceActive(chat.id))
      void run(() => startCall({ conversationId: chat.id }), 'Call not started');
  }, [isWanted]);
}

function EndVoiceButton({ chat }: { chat: Chat }) {
  const [button, setButton] = useState<HTMLElement | null>(null);
  const end = () => endCallVoice(chat.id);
  // The call's whole view takes over as soon as there is something to show in it.
  const column = !callInChat(chat.id) && button?.closest('.frame-header')?.parentElement?.querySelector('.chat-column');
  return (
    <span ref={setButton}>
      <IconButton
        class="frame-header-button toned tone-error"
        icon="phone-disconnect"
        iconSize={compactLayout.value ? 20 : 18}
        label="End voice"
        onClick={end}
      />
      {column && <CallCard chat={chat} column={column} onHangUp={end} />}
    </span>
  );
}
