import type { Attachment } from '../../../../common/records/message.ts';
import { showToast, toastError } from '../../controls/notices/toasts.ts';
import type { TextSelection } from '../../data/dictation/text-change.ts';
import { draftOf, updateDraft } from '../../data/drafts/drafts.ts';
import { isStored } from '../../data/files/held-recording.ts';
import { speechInto } from '../voice-state.ts';
import { selectionOf } from './dictation-button.tsx';
import { enterWords } from './enter-words.ts';
import { hearAgain } from './hear-again.ts';
import { flushHeldRecordings } from './send-held-recordings.ts';
import { noteEnding, type SpeechEnd, transcribing } from './transcriptions.ts';

/** The person asks for the words of a recording in their composer. */
export async function retryRecording(chatId: string, recording: Attachment, field: HTMLTextAreaElement | null) {
  if (!isStored(recording)) {
    void flushHeldRecordings();
    showToast({ title: 'Not uploaded yet', body: 'The recording uploads once the connection is back.' });
  } else if (!speechInto(chatId))
    await noteEnding(chatId, () => transcribeAttachment(chatId, recording, field ? selectionOf(field) : undefined));
}

/** Its words take its place. */
async function transcribeAttachment(chatId: string, recording: Attachment, caret?: TextSelection): Promise<SpeechEnd> {
  const place = { draft: chatId, text: draftOf(chatId).text, caret };
  try {
    const words = await transcribing(chatId, () => hearAgain(recording, chatId));
    if (!words) return 'cancelled';
    if (!words.text.trim()) {
      showToast({ title: 'Nothing heard in the recording' });
      return 'left';
    }
    enterWords(place, words);
    const others = draftOf(chatId).attachments.filter(({ fileId }) => fileId !== recording.fileId);
    updateDraft(chatId, { attachments: others });
    return 'done';
  } catch (error) {
    toastError(error, 'Dictation not transcribed');
    return 'left';
  }
}
