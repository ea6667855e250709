import { signal } from '@preact/signals';

const entering = new Map<string, Promise<void>>();
/** The microphone may be on, and nothing of the call shows yet. */
export const isEnteringCall = signal(false);

/**
 * While this window enters a chat's call, the microphone opens and nothing shows yet. Who presses another button meanwhile
 * gets the same call: the voice of a second start would end it for both.
 */
export async function enterOnce(chatId: string, enter: () => Promise<void>): Promise<void> {
  const first = entering.get(chatId);
  if (first) return first.catch(() => {});
  const entered = enter().finally(() => {
    entering.delete(chatId);
    isEnteringCall.value = entering.size > 0;
  });
  entering.set(chatId, entered);
  isEnteringCall.value = true;
  return entered;
}
