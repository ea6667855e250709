// The page's one recording of what is dictated, and what waits here for the runtime.

import { type Attachment, attachmentOf } from '../../../../common/records/message.ts';
import type { OnSamples } from '../../../../common/sound/open-capture.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { uploadAttachment, uploadSpeech } from '../../data/files/upload-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith, lostText } from '../../foundation/link/rpc-error.ts';
import { captureErrorText } from '../devices/capture-error-text.ts';
import { nativeHearing } from '../phone/native-hearing.ts';
import { openMicrophone } from '../sound/open-microphone.ts';
import { openRecordingInput } from '../sound/recording-input.ts';
import { RecordingOutbox } from './recording-outbox.ts';
import { TakeManager, type TakeManagerDeps } from './take-manager.ts';
import { dictationProblem } from './voice-problem.ts';

const noticeMs = 8000;
/** For so long a call waits for the link, and a lost one is back by then, as after an update of the app. */
const shortLossMs = 6 * secondMs;

let lostAt: number | undefined;
rpc.status.subscribe((status) => (lostAt = status === 'open' ? undefined : (lostAt ?? Date.now())));

export const heldRecordings = new RecordingOutbox();

async function openPlainMicrophone(onSamples: OnSamples): ReturnType<typeof openMicrophone> {
  try {
    return await openMicrophone('dictation', onSamples, {
      sampleRate: audioLimits.sampleRate,
      blockMs: 32,
      plain: true,
    });
  } catch (error) {
    throw new Error(captureErrorText(error), { cause: error });
  }
}

/** The chat that it was said into carries it. Elsewhere it is only kept to be heard. */
export async function uploadRecording(recording: Blob, name: string, owner = ''): Promise<Attachment> {
  return chatsById.has(owner)
    ? uploadAttachment(recording, name, { conversationId: owner })
    : attachmentOf(await uploadSpeech(recording, name));
}

export const takeDeps: TakeManagerDeps = {
  problem: dictationProblem,
  openMicrophone: (onSamples, onLost) => openRecordingInput(onSamples, openPlainMicrophone, onLost),
  upload: uploadSpeech,
  attach: uploadRecording,
  transcribe: (params) => rpc.call('voice.transcribe', params),
  now: Date.now,
  lost: (error) =>
    failedWith(error, 'unavailable') && (!rpc.isOpen || (error instanceof Error && error.message === lostText)),
  offline: () => lostAt !== undefined && Date.now() - lostAt > shortLossMs,
  hold: (...recording) => heldRecordings.hold(...recording),
  drop: (take) => heldRecordings.dropTake(take),
  notice: (notice) => showToast(notice, noticeMs),
  direct: nativeHearing,
};

export const takes = new TakeManager(takeDeps);

addEventListener('pagehide', () => takes.save());
// The last that a page hears which a phone ends in the background.
document.addEventListener('visibilitychange', () => document.hidden && takes.save());
