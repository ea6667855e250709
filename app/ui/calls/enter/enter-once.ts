import { signal } from '@preact/signals';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';

interface Entry {
  /** The call that it leads into; nothing for one that begins. */
  callId?: string;
  over: Promise<void>;
}

const entering = new Map<string, Entry>();
/** The microphone may be on, and nothing of the call shows yet. */
export const isEnteringCall = signal(false);

/**
 * While this window enters a chat's call, the microphone opens and nothing shows yet. Who presses another button meanwhile
 * gets the same call: the voice of a second start would end it for both. But whoever accepts a call while one of their own
 * still looks for a PC that is gone gets into that one as soon as theirs has come to nothing.
 */
export async function enterOnce(chatId: string, callId: string | undefined, enter: () => Promise<void>): Promise<void> {
  for (let first = entering.get(chatId); first; first = entering.get(chatId)) {
    await first.over.catch(() => {});
    if (first.callId === callId || isVoiceActive(chatId)) return;
  }
  const over = enter().finally(() => {
    entering.delete(chatId);
    isEnteringCall.value = entering.size > 0;
  });
  entering.set(chatId, { callId, over });
  isEnteringCall.value = true;
  return over;
}
