import { useEffect } from 'preact/hooks';
import { draftOf } from '../../../data/drafts/drafts.ts';
import { composerPrefill } from '../../../foundation/page-signals.ts';

/** Takes the text that another part of the page has for this chat's composer. */
export function usePrefill(chatId: string, write: (text: string, caret: number) => void): void {
  const prefill = composerPrefill.value;
  useEffect(() => {
    if (prefill?.conversationId !== chatId) return;
    composerPrefill.value = null;
    const text = merged(draftOf(chatId).text, prefill.text);
    write(text, text.length);
  }, [prefill]);
}

/** Nothing that was typed is lost: a command goes before it, any other text behind it. */
function merged(typed: string, added: string): string {
  if (!typed.trim()) return added;
  if (typed.startsWith(added)) return typed;
  return /^\/[a-z]+ $/.test(added) ? added + typed : `${typed}\n\n${added}`;
}
