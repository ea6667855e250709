import { useEffect } from 'preact/hooks';
import { ownerEntryId } from '../../../../common/ids.ts';
import { IconButton } from '../../controls/button.tsx';
import { type RunAction, useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { showToast } from '../../controls/notices/toasts.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { authorName } from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';
import { isCallRoom } from '../recent/call-chats.ts';
import { callRequest, liveCallIn, liveCalls } from '../state/call-store.ts';
import { startCall } from '../state/start-call.ts';
import { EndVoiceButton } from './end-voice-button.tsx';
import { chatCallable, joinOrStartCall, takeCall, uncalledColleague } from './enter-call.ts';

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
  const colleague = uncalledColleague(chat);
  if (colleague) return <NoCallButton name={authorName(colleague)} />;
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

/** Says what goes instead. */
function NoCallButton({ name }: { name: string }) {
  const owner = authorName(ownerEntryId);
  const title = `${name} cannot be called from this PC`;
  const body = `From here you can call ${owner}. When ${owner} begins a call in a group with you and ${name}, you can both join it.`;
  return (
    <IconButton
      class="frame-header-button"
      icon="phone"
      iconSize={compactLayout.value ? 20 : 18}
      label="Call"
      onClick={() => showToast({ title, body })}
    />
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
