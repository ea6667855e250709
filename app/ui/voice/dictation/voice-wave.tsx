import { useEffect, useRef } from 'preact/hooks';
import { dictationLevels } from '../takes/take-manager.ts';

export interface WaveLook {
  bars: number;
  /** From one bar to the next. */
  pitch: number;
  bar: number;
  height: number;
}

const composerLook: WaveLook = { bars: 48, pitch: 5, bar: 2, height: 24 };

/** How loud the dictation's voice is, drawn anew with each new level. Until the microphone is open the bars lie still. */
export function VoiceWave({ live, look = composerLook }: { live: boolean; look?: WaveLook }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let frame = 0;
    let drawn = -1;
    function draw(): void {
      if (canvas.current && drawn !== dictationLevels.version) {
        drawn = dictationLevels.version;
        drawBars(canvas.current, look, live ? dictationLevels.list() : []);
      }
      if (live) frame = requestAnimationFrame(draw);
    }
    draw();
    return () => cancelAnimationFrame(frame);
  }, [live, look]);
  const size = { width: `${waveWidth(look)}px`, height: `${look.height}px` };
  return <canvas ref={canvas} class="voice-wave" role="img" aria-label="Your voice" style={size} />;
}

export function waveWidth({ bars, pitch, bar }: WaveLook): number {
  return (bars - 1) * pitch + bar;
}

function drawBars(canvas: HTMLCanvasElement, look: WaveLook, levels: readonly number[]): void {
  const { bars, pitch, bar, height } = look;
  const pen = canvas.getContext('2d');
  const scale = Math.max(1, Math.round(devicePixelRatio));
  const width = waveWidth(look) * scale;
  if (canvas.width !== width) Object.assign(canvas, { width, height: height * scale });
  if (!pen) return;
  pen.setTransform(scale, 0, 0, scale, 0, 0);
  pen.clearRect(0, 0, width, height);
  pen.fillStyle = getComputedStyle(canvas).color;
  pen.beginPath();
  for (let index = 0; index < bars; index++) {
    const tall = Math.max(bar, (levels.at(index - bars) ?? 0) * height);
    pen.roundRect(index * pitch, (height - tall) / 2, bar, tall, bar / 2);
  }
  pen.fill();
}
