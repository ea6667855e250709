import { microphoneMuted, setMicrophoneMuted } from '../../voice/talk/talk-state.ts';
import { AudioLine } from '../audio/audio-line.tsx';
import { audioRoutes, nextAudioRoute, setAudioRoute, soundButtonText, soundCaption } from '../audio/audio-routes.ts';
import { RoundButton } from '../round-button.tsx';

export function CallControls({ chatId, onHangUp }: { chatId: string; onHangUp(): void }) {
  const muted = microphoneMuted.value;
  const known = audioRoutes.value;
  const next = nextAudioRoute(known);
  const isLoud = known?.current === 'speaker';
  return (
    <footer>
      <RoundButton
        icon="microphone"
        caption={muted ? 'Unmute' : 'Mute'}
        aria-pressed={muted}
        onClick={() => setMicrophoneMuted(!muted)}
      />
      {next && (
        <RoundButton
          icon={isLoud ? 'speaker-high' : 'phone'}
          caption={soundCaption(known)}
          title={soundButtonText(known)}
          aria-pressed={isLoud}
          onClick={() => setAudioRoute(next)}
        />
      )}
      <AudioLine compact chatId={chatId} />
      <RoundButton icon="phone-disconnect" caption="End" kind="end" aria-label="End call" onClick={onHangUp} />
    </footer>
  );
}
