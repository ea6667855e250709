import { isEnteringCall } from '../../calls/enter/enter-once.ts';
import { type NoticeAction, noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { stopCalls, stopDictating } from '../../voice/host/stop-voice.ts';
import { talkingChat } from '../../voice/host/window-voice.ts';
import { endRecordings } from '../../voice/recordings/open-recordings.ts';
import { hasControlsInView } from '../../voice/sound/microphone-controls.tsx';
import { type MicrophoneUse, openMicrophones, turnOffMicrophones } from '../../voice/sound/microphones.ts';
import { dictatingChat, startingDictation } from '../../voice/voice-state.ts';

interface UseNotice {
  what: string;
  /** The person sees it without this notice. */
  isShown(): boolean;
  /** What was said so far is kept. */
  end(): void;
  /** Where it goes. */
  chatId?(): string | undefined;
}

const uses: Record<MicrophoneUse, UseNotice> = {
  dictation: {
    what: 'dictating',
    isShown: () => hasControlsInView('dictation'),
    end: stopDictating,
    chatId: () => dictatingChat.value ?? startingDictation.value,
  },
  recording: { what: 'recording', isShown: () => hasControlsInView('recording'), end: endRecordings },
  // The pill of a call stands on every page.
  call: { what: 'a call', isShown: () => talkingChat.value !== undefined || isEnteringCall.value, end: stopCalls },
};

/** Wherever the person goes, they see that a microphone is on, and that one hears nothing of what they say. */
export function microphoneNotice(): StatusNotice[] {
  const microphones = openMicrophones.value;
  const inUse = new Set(microphones.map(({ use }) => use));
  const notices = [...inUse].filter((use) => !uses[use].isShown()).map(noticeOf);
  return microphones.some(({ silenced }) => silenced) ? [silencedNotice, ...notices] : notices;
}

const silencedNotice: StatusNotice = {
  id: 'microphone-silenced',
  tone: 'error',
  priority: noticePriority.voice,
  text: 'Nobody hears you: another program has the microphone, or the system has turned it off',
};

function noticeOf(use: MicrophoneUse): StatusNotice {
  const { what, end, chatId } = uses[use];
  const chat = chatsById.get(chatId?.() ?? '');
  const stop = () => {
    end();
    turnOffMicrophones(use);
  };
  const actions: NoticeAction[] = [{ label: 'Stop', title: 'Turn the microphone off', run: stop }];
  if (chat) actions.push({ label: 'Show', run: () => goTo.chat(chat.id) });
  const text = `Your microphone is on: ${what}${chat ? ` in ${chatTitle(chat)}` : ''}`;
  return { id: `microphone-${use}`, tone: 'warn', priority: noticePriority.voice, text, actions };
}
