import { chatsById } from '../../data/chats/chat-store.ts';
import { strand } from '../../foundation/storage/stranded.ts';
import { takes } from '../takes/page-takes.ts';
import { leftTakes } from '../takes/take-journal.ts';
import { noticeFailedTakes } from './failed-dictation.ts';
import { restoreHeldRecordings } from './held-recordings.ts';
import { landInDraft } from './land-in-draft.ts';
import { spokenField } from './spoken-fields.ts';
import { transcribing } from './transcriptions.ts';
import { type DictationResult, spokenLanguage, wordsOf } from './words-of-take.ts';

export async function restoreSpeech(): Promise<void> {
  await Promise.all([restoreHeldRecordings(), landLeftTakes()]);
}

/** What earlier pages have recorded, and did not live to put into its place. */
export async function landLeftTakes(): Promise<void> {
  for (const left of await leftTakes()) {
    const { head } = left.journal;
    const chatId = chatsById.has(head.draft) ? head.draft : undefined;
    const options = { language: spokenLanguage(), chatId, owner: chatId };
    const result = await transcribing(head.draft, (signal) =>
      wordsOf(takes.finishLeft(left, options, signal), chatId !== undefined, true),
    );
    if (!result) continue;
    if (chatId) await landInDraft(head, result);
    else await landElsewhere(head.draft, result);
  }
}

/** Their place takes no recordings, or is gone. */
async function landElsewhere(key: string, { text, kept }: DictationResult): Promise<void> {
  const field = (await spokenField(key)) ?? { onWords: (words: string) => strand({ text: words }) };
  if (text) field.onWords(text);
  noticeFailedTakes(kept, field);
}
