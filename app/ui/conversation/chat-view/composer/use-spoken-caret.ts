import type { RefObject } from 'preact';
import { useEffect } from 'preact/hooks';
import { caretRequest } from '../../../voice/voice-state.ts';

/** Spoken words went into the text: who goes on typing does so behind them. */
export function useSpokenCaret(chatId: string, field: RefObject<HTMLTextAreaElement | null>): void {
  const request = caretRequest.value;
  useEffect(() => {
    if (request?.key !== chatId) return;
    caretRequest.value = undefined;
    requestAnimationFrame(() => {
      const { current: input } = field;
      if (input && document.activeElement === input) input.setSelectionRange(request.caret, request.caret);
    });
  }, [request]);
}
