import { chatsById } from '../../data/chats/chat-store.ts';
import { heldRecordings, takes } from '../takes/page-takes.ts';
import { type LeftTake, leftTakes } from '../takes/take-journal.ts';
import { dictationFailedNotice } from './failed-dictation.ts';
import { failedTakes } from './failed-takes.ts';
import { land } from './land.ts';
import { restoreHeldRecordings } from './send-held-recordings.ts';
import { wordsPlace } from './spoken-fields.ts';
import { noteEnding, type SpeechEnd, transcribing } from './transcriptions.ts';
import { spokenLanguage, wordsOf } from './words-of-take.ts';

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
    await noteEnding(head.draft, () => hearLeft(left));
  }
}

async function hearLeft(left: LeftTake): Promise<SpeechEnd> {
  const { head } = left.journal;
  const chatId = chatsById.has(head.draft) ? head.draft : undefined;
  const options = { language: spokenLanguage(), chatId, owner: head.draft };
  const result = await transcribing(head.draft, (signal) =>
    wordsOf(takes.finishLeft(left, options, signal), chatId, true),
  );
  return result ? land(head, result) : 'cancelled';
}
