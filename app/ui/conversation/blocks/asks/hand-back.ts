import { asObject } from '../../../../../common/json.ts';
import { brief } from '../../../../../common/text/cut-text.ts';
import { copyText } from '../../../controls/copy-text.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { readWidgetDraft } from '../../../data/storage/widget-drafts.ts';

/** Whoever was writing an answer while another one was given elsewhere gets their words back. */
export function handBack(draftKey: string): void {
  const words = ['', '.values', '.note', '.picked']
    .flatMap((part) => wordsIn(readWidgetDraft(draftKey + part)))
    .join('\n');
  if (words) showUnsent('Answered elsewhere, while you were writing', words, draftKey);
}

export function showUnsent(title: string, words: string, tag: string): void {
  const action = { label: 'Copy', run: () => copyText(words) };
  showToast({ title, body: brief(words, 200), action, tag, overList: true }, 0);
}

function wordsIn(draft: unknown): string[] {
  if (typeof draft === 'string') return draft.trim() ? [draft.trim()] : [];
  return Object.values(asObject(draft)).flatMap(wordsIn);
}
