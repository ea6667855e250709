// Tells the runtime what this window shows in a call, and hands over the pictures that agents ask for.
import { effect, signal } from '@preact/signals';
import type { RuntimeEvents } from '../../../../common/events.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { together } from '../../controls/listen.ts';
import { showToast, toastError } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { lookFrames } from '../../voice/snapshots/frames.ts';
import { sharedView, stopShare } from '../../voice/snapshots/shared-view.ts';
import { isVoiceActive, liveConversation } from '../../voice/talk/talk-state.ts';
import { callInChat } from '../state/call-store.ts';

interface ToldShare {
  callId: string;
  stream: MediaStream;
  /** This device, as the call's shares name it. */
  device?: string;
  /** The call has listed the share. */
  held?: true;
}

const leftAloneMs = 3 * secondMs;

/** Who looked at what is shown last. */
export const lastLook = signal<{ by: string; at: number } | undefined>(undefined);

/** Gives the function that ends it. */
export function watchCallShares(): () => void {
  let told: ToldShare | undefined;

  function tell(): void {
    const view = sharedView.value;
    const callId = view && callInChat(view.conversationId)?.callId;
    if (told?.stream === view?.stream && told?.callId === callId) return;
    if (told) {
      rpc.call('calls.share', { callId: told.callId }).catch(() => {});
      if (told.stream !== view?.stream) lastLook.value = undefined;
      told = undefined;
    }
    if (view && callId) void share(view, callId);
  }

  async function share({ kind, stream, conversationId }: NonNullable<typeof sharedView.value>, callId: string) {
    const mine: ToldShare = { callId, stream };
    told = mine;
    try {
      mine.device = (await rpc.call('calls.share', { callId, kind })).device;
      checkHeld();
    } catch (error) {
      if (told !== mine) return;
      toastError(error, 'Agents cannot look at this share');
      if (liveConversation.peek() === conversationId) stopShare(conversationId);
    }
  }

  /** The runtime ends a share with the device's part in the call. */
  function checkHeld(): void {
    const view = sharedView.value;
    const call = view && callInChat(view.conversationId);
    if (!call || !told?.device || told.stream !== view.stream || told.callId !== call.callId) return;
    if (call.shares?.some(({ device }) => device === told?.device)) told.held = true;
    else if (told.held) {
      stopShare(view.conversationId);
      showToast({ title: `Your ${view.kind} is no longer shared`, body: 'Share it again if you still want to.' });
    }
  }

  async function answerLook({ callId, device, requestId, frames, by }: RuntimeEvents['calls.look']): Promise<void> {
    const view = sharedView.peek();
    const asked = told;
    if (!view || asked?.stream !== view.stream || asked.callId !== callId || asked.device !== device) return;
    const pictures = await lookFrames(view.conversationId, frames);
    if (told !== asked) return;
    const answer = await rpc.call('calls.lookFrame', { requestId, frames: pictures }).catch(() => undefined);
    if (answer?.taken && pictures.length > 0 && told === asked) lastLook.value = { by, at: Date.now() };
  }

  return together(
    rpc.on('calls.look', answerLook),
    effect(() => {
      tell();
      checkHeld();
    }),
    effect(endAlone),
  );
}

/** Nobody shows anything without a link, or for long without a voice in the chat. */
function endAlone(): (() => void) | undefined {
  const view = sharedView.value;
  if (!view) return undefined;
  if (rpc.isOpen && isVoiceActive(view.conversationId)) return undefined;
  const timer = setTimeout(stopShare, rpc.isOpen ? leftAloneMs : 0, view.conversationId);
  return () => clearTimeout(timer);
}
