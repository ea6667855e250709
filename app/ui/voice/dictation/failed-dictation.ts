// A recording whose words did not come, for a place that takes no recordings: its notice offers to try again.

import { errorText } from '../../../../common/errors.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { isStored } from '../../data/files/held-recording.ts';
import { dictatingChat, transcribingChats } from '../voice-state.ts';
import { enterWords, type WordsWanted } from './enter-words.ts';
import { dropFailedTake, keepFailedTake } from './failed-takes.ts';
import { hearAgain } from './hear-again.ts';
import { transcribing } from './transcriptions.ts';

const coming = new Map<string, { words: Promise<string>; taken?: true }>();

export function dictationFailedNotice(attachment: Attachment, wanted: WordsWanted, reason: string): void {
  const notice = {
    title: 'Dictation not transcribed',
    tone: 'error',
    tag: `${attachment.name} ${attachment.size}`,
  } as const;
  if (!isStored(attachment)) {
    showToast({ ...notice, body: `${reason} The recording waits in this page.`.trim() }, 0);
    return;
  }
  void keepFailedTake({ attachment, key: wanted.key, reason });
  const action = { label: 'Transcribe again', run: () => transcribeAgain(attachment, wanted) };
  const onDismiss = () => dropFailedTake(attachment);
  showToast({ ...notice, body: `${reason} The recording is kept.`.trim(), action, onDismiss }, 0);
}

/** The words that are still coming for this draft, for a line that is sent now. */
export async function takeWords(key: string): Promise<string> {
  const entry = coming.get(key);
  if (!entry) return '';
  entry.taken = true;
  return entry.words;
}

async function transcribeAgain(attachment: Attachment, wanted: WordsWanted): Promise<void> {
  const { key } = wanted;
  const isFree = key !== undefined && dictatingChat.peek() !== key && !transcribingChats.peek().has(key);
  const words = isFree
    ? transcribing(key, () => heardWords(attachment, wanted)).then((heard = '') => heard)
    : heardWords(attachment, wanted);
  const entry: { words: Promise<string>; taken?: true } = { words };
  if (isFree) coming.set(key, entry);
  const heard = await words;
  if (isFree && coming.get(key) === entry) coming.delete(key);
  if (heard && !entry.taken) enterWords(wanted, { text: heard });
}

async function heardWords(attachment: Attachment, wanted: WordsWanted): Promise<string> {
  try {
    const { text } = await hearAgain(attachment);
    void dropFailedTake(attachment);
    if (!text.trim()) showToast({ title: 'Nothing heard in the recording' });
    return text.trim();
  } catch (error) {
    dictationFailedNotice(attachment, wanted, errorText(error));
    return '';
  }
}
