import { chatsById } from '../../data/chats/chat-store.ts';
import { heldRecordings, takes } from '../takes/page-takes.ts';
import { leftTakes } from '../takes/take-journal.ts';
import { dictationFailedNotice } from './failed-dictation.ts';
import { failedTakes } from './failed-takes.ts';
import { landInDraft } from './land-in-draft.ts';
import { flushHeldRecordings, noticeFailedTakes, restoreHeldRecordings } from './send-held-recordings.ts';
import { wordsPlace } from './spoken-fields.ts';
import { transcribing } from './transcriptions.ts';
import { type DictationResult, spokenLanguage, wordsOf } from './words-of-take.ts';

export async function restoreSpeech(): Promise<void> {
  await Promise.all([restoreHeldRecordings(), offerFailedTakes(), landLeftTakes()]);
}

async function offerFailedTakes(): Promise<void> {
  for (const { attachment, key, reason } of await failedTakes())
    dictationFailedNotice(attachment, await wordsPlace(key), reason);
}

/** What earlier pages have recorded, and did not live to put into its place. */
export async function landLeftTakes(): Promise<void> {
  for (const left of await leftTakes()) {
    const { head } = left.journal;
    await heldRecordings.dropTake(head.id);
    if (left.cancelled) {
      await left.journal.forget();
      continue;
    }
    const chatId = chatsById.has(head.draft) ? head.draft : undefined;
    const options = { language: spokenLanguage(), chatId, owner: head.draft };
    const result = await transcribing(head.draft, (signal) =>
      wordsOf(takes.finishLeft(left, options, signal), chatId !== undefined, true),
    );
    if (!result) continue;
    if (chatId) await landInDraft(head, result);
    else await landElsewhere(head.draft, result);
  }
}

/** Their place takes no recordings, or is gone. */
async function landElsewhere(key: string, { text, kept, landed }: DictationResult): Promise<void> {
  const place = await wordsPlace(key);
  if (text) place.onWords(text);
  noticeFailedTakes(kept, place);
  await landed();
  if (kept.length > 0) await flushHeldRecordings();
}
