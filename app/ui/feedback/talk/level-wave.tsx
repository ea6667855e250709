import { useEffect, useRef } from 'preact/hooks';
import { classes } from '../../controls/classes.ts';
import { voiceLevels } from './record-voice.ts';

export interface WaveLook {
  bars: number;
  /** From one bar to the next. */
  pitch: number;
  bar: number;
  height: number;
  round: boolean;
}

export function waveWidth({ bars, pitch, bar }: WaveLook): number {
  return (bars - 1) * pitch + bar;
}

/** The voice as bars, drawn again with each new level. Before the microphone is open they lie still. */
export function LevelWave({ live, look }: { live: boolean; look: WaveLook }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const draw = (levels: readonly number[]) => canvas.current && drawBars(canvas.current, look, levels);
    if (live) return voiceLevels.subscribe(draw);
    draw([]);
    return undefined;
  }, [live, look]);
  const size = { width: `${waveWidth(look)}px`, height: `${look.height}px` };
  return <canvas ref={canvas} class={classes('level-wave', live && 'live')} style={size} />;
}

function drawBars(canvas: HTMLCanvasElement, look: WaveLook, levels: readonly number[]): void {
  const { bars, pitch, bar, height, round } = look;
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
    pen.roundRect(index * pitch, (height - tall) / 2, bar, tall, round ? bar / 2 : 0);
  }
  pen.fill();
}
