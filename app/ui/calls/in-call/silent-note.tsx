import { voiceDownloadText } from '../../data/speech-models.ts';
import { cannotSpeak } from '../../voice/speech-out/speech-channel.ts';
import { isVoiceActive } from '../../voice/talk/talk-state.ts';

/** Why the person hears nothing on this device. */
export function SilentNote({ chatId }: { chatId: string }) {
  if (!cannotSpeak.value || !isVoiceActive(chatId)) return null;
  return <small role="status">{voiceDownloadText() ?? 'Can’t speak here – answers show as text'}</small>;
}
