import { showToast, toastError } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { settingsValue } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';
import { takes } from '../takes/page-takes.ts';
import type { FinishedTake, KeptRecording } from '../takes/take.ts';
import { DictationCancelled, TakeNotTranscribed } from '../takes/take-errors.ts';
import type { Transcript } from '../takes/transcript.ts';

export interface DictationResult extends Transcript {
  /** Recordings that stand in the place of words. */
  kept: KeptRecording[];
  /** Some of what was said is neither here nor there. */
  lost?: string;
  failed?: true;
  /** The text of the first failure. */
  error?: string;
  /** Call it once words and recordings are where the person sees them. */
  landed(): Promise<void>;
}

const noticeMs = 10_000;
const nothingHeardMs = 4000;
const nothing: DictationResult = { text: '', kept: [], landed: async () => {} };

export function spokenLanguage(): string | undefined {
  return settingsValue.peek()?.profile.language;
}

/**
 * What came of a take, with a notice when that is not simply its words. `chatId`: the chat whose composer takes recordings in
 * place of words. `quiet` says nothing of silence.
 */
export async function wordsOf(
  finishing: Promise<FinishedTake>,
  chatId?: string,
  quiet = false,
): Promise<DictationResult> {
  try {
    const { text, marks, kept, lost, landed } = await finishing.catch((error): FinishedTake => {
      if (!(error instanceof TakeNotTranscribed) || error.take.kept.length === 0) throw error;
      return { text: '', ...error.take };
    });
    const error = kept.find((recording) => recording.error)?.error;
    if (kept.length > 0 && chatId !== undefined) {
      const title = text ? 'Part of the dictation was not transcribed' : 'Dictation not transcribed';
      const body = `${error} The recording was attached instead.`;
      const route = setUpRoute(error);
      showToast({ title, body, tone: 'error', ...(route ? { route } : elsewhere(chatId)) }, noticeMs);
    } else if (!text && kept.length === 0 && !quiet) showToast({ title: 'Nothing heard' }, nothingHeardMs);
    if (lost) tellLost(lost);
    return { text, marks, kept, lost, error, landed };
  } catch (error) {
    if (error instanceof DictationCancelled) return { ...nothing, failed: true };
    toastError(error, 'Dictation failed');
    const landed = error instanceof TakeNotTranscribed ? error.take.landed : nothing.landed;
    return { ...nothing, failed: true, landed };
  }
}

/** Speech cannot become text here, so the recording itself is what there is. */
export async function keepRecorded(problem: string, chatId?: string): Promise<DictationResult> {
  const { kept, lost, landed } = await takes.keep();
  if (lost) tellLost(lost);
  else if (kept.length === 0) showToast({ title: 'Nothing heard' }, nothingHeardMs);
  else if (chatId !== undefined)
    showToast({ title: 'Dictation attached as a recording', body: problem, ...elsewhere(chatId) }, noticeMs);
  return { text: '', kept, lost, error: problem, landed, ...(chatId === undefined && { failed: true }) };
}

/** The way to the chat, for whoever has gone on since they spoke into it. */
export function elsewhere(conversationId: string): { conversationId?: string } {
  return currentChatId.peek() === conversationId ? {} : { conversationId };
}

function tellLost(why: string): void {
  showToast({ title: 'Part of the dictation was lost', body: why, tone: 'error' }, noticeMs);
}

/** Where the person can do what the reason asks for. Accounts come first on that page. */
function setUpRoute(reason = ''): string | undefined {
  if (!reason.includes('Settings › Models') || !canCall('voice.pullLocal')) return undefined;
  return reason.includes('Reconnect it') ? '#/settings/models' : '#/settings/models/stt';
}
