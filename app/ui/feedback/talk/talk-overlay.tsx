import { createPortal } from 'preact';
import { clamp } from '../../../../common/clamp.ts';
import { layerHost } from '../../controls/layers/top-layer.ts';
import { talkState } from './feedback-talk.ts';
import { LevelWave, type WaveLook, waveWidth } from './level-wave.tsx';
import './talk-overlay.css';

const look: WaveLook = { bars: 24, pitch: 5, bar: 3, height: 28, round: true };
const width = waveWidth(look) + 24;

/** Under the key that is held: the page listens, and this loud is the voice. */
export function TalkOverlay({ anchor }: { anchor: HTMLElement }) {
  const live = talkState.value === 'live';
  const { left, right, bottom } = anchor.getBoundingClientRect();
  const place = {
    width: `${width}px`,
    left: `${clamp((left + right - width) / 2, 8, innerWidth - width - 8)}px`,
    top: `${bottom + 6}px`,
  };
  return createPortal(
    <div class="talk-overlay" role="status" aria-label={live ? 'Listening' : 'Starting dictation'} style={place}>
      <LevelWave live={live} look={look} />
    </div>,
    layerHost(anchor),
  );
}
