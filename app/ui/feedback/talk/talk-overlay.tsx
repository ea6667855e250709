import { createPortal } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { clamp } from '../../../../common/clamp.ts';
import { classes } from '../../controls/classes.ts';
import { noteFloating } from '../../controls/layers/floating.ts';
import { layerHost } from '../../controls/layers/top-layer.ts';
import { VoiceWave, type WaveLook, waveWidth } from '../../voice/dictation/voice-wave.tsx';
import { MicrophoneControls } from '../../voice/sound/microphone-controls.tsx';
import { speechInto } from '../../voice/voice-state.ts';
import { feedbackSpeech } from './feedback-speech.ts';
import './talk-overlay.css';

const look: WaveLook = { bars: 24, pitch: 5, bar: 3, height: 28 };
const width = waveWidth(look) + 24;

/** Under the key that is held: the page listens, and this loud is the voice. */
export function TalkOverlay({ anchor }: { anchor: HTMLElement }) {
  const overlay = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (overlay.current ? noteFloating(overlay.current) : undefined), []);
  const live = speechInto(feedbackSpeech.key) === 'speaking';
  const { left, right, bottom } = anchor.getBoundingClientRect();
  const place = {
    width: `${width}px`,
    left: `${clamp((left + right - width) / 2, 8, innerWidth - width - 8)}px`,
    top: `${bottom + 6}px`,
  };
  return createPortal(
    <div
      ref={overlay}
      class={classes('talk-overlay', live && 'live')}
      role="status"
      aria-label={live ? 'Listening' : 'Starting dictation'}
      style={place}
    >
      <MicrophoneControls use="dictation" />
      <VoiceWave live={live} look={look} />
    </div>,
    layerHost(anchor),
  );
}
