import { effect } from '@preact/signals';
import type { DesktopApi } from '../../../../common/desktop/desktop-api.ts';
import { bubbleCallText, voiceKind } from './window-voice.ts';

/** The bubble shows the window's call, and can end it. */
export function tellDesktopOfVoice({ voiceLive, bubbleCall, onEndCall }: DesktopApi): void {
  effect(() => voiceLive?.(voiceKind.value !== undefined));
  effect(() => bubbleCall?.(JSON.parse(bubbleCallText.value)));
  onEndCall?.((chatId) => void import('./stop-voice.ts').then(({ endCallFromBubble }) => endCallFromBubble(chatId)));
}
