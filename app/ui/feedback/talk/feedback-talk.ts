// Dictation into the feedback form, one at a time. What cannot be transcribed is attached as sound, if there is room.
import { signal } from '@preact/signals';
import { errorText } from '../../../../common/errors.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { showToast, toastError } from '../../controls/notices/toasts.ts';
import { joinDictation } from '../../data/dictation/insert-dictation.ts';
import { uploadFile } from '../../data/files/upload-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { addToFeedback } from '../form/add-files.ts';
import { changeFeedback, feedbackDraft } from '../report/feedback-draft.ts';
import { recordVoice, type VoiceRecording } from './record-voice.ts';
import { speechWav } from './speech-wav.ts';

const failureMs = 10_000;
/** What is uploaded for transcription may be 20 MB, which is a little more. */
const longestMs = 10 * minuteMs;

export const talkState = signal<'idle' | 'starting' | 'live' | 'transcribing'>('idle');

let recording: Promise<VoiceRecording | undefined> | undefined;
let finishing: Promise<void> | undefined;

export async function startTalk(): Promise<void> {
  if (talkState.peek() !== 'idle') return;
  talkState.value = 'starting';
  const mine = recordVoice().catch((error) => void toastError(error, 'Microphone unavailable'));
  recording = mine;
  const started = await mine;
  if (recording !== mine) return;
  talkState.value = started ? 'live' : 'idle';
  if (started) setTimeout(() => recording === mine && finishTalk(), longestMs);
}

export async function cancelTalk(): Promise<void> {
  const mine = recording;
  recording = undefined;
  talkState.value = 'idle';
  (await mine)?.cancel();
}

/** Ends the dictation. Resolves when its words are in the form, at once when there is none. */
export function finishTalk(): Promise<void> {
  finishing ??= finish().finally(() => (finishing = undefined));
  return finishing;
}

async function finish(): Promise<void> {
  const mine = recording;
  if (!mine) return;
  recording = undefined;
  talkState.value = 'transcribing';
  const sound = await (await mine)?.finish();
  if (sound) await addWords(sound);
  talkState.value = 'idle';
}

async function addWords(sound: Blob): Promise<void> {
  try {
    const { id: fileId } = await uploadFile(await speechWav(sound), 'dictation.wav');
    const heard = await rpc.call('voice.transcribe', { fileId });
    if (!heard.text.trim()) return showToast({ title: 'Nothing heard' }, 4000);
    const { text } = joinDictation({ text: feedbackDraft.peek().text }, undefined, { text: heard.text });
    changeFeedback({ text, dictated: true });
  } catch (error) {
    const kept = !(await addToFeedback([new File([sound], 'Dictation.webm', { type: sound.type })]));
    const body = `${errorText(error)}${kept ? ' The recording was attached instead.' : ''}`;
    showToast({ title: 'Dictation not transcribed', body, tone: 'error' }, failureMs);
  }
}
