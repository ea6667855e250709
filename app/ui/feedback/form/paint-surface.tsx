import { useLayoutEffect, useRef } from 'preact/hooks';
import { drawMarks } from '../report/draw-marks.ts';
import type { PaintMark } from '../report/feedback-draft.ts';
import type { PictureSize } from '../report/picture-size.ts';

interface PaintSurfaceProps {
  size: PictureSize;
  marks: readonly PaintMark[];
  disabled: boolean;
  onMark(mark: PaintMark): void;
}

type Press = PointerEvent & { currentTarget: HTMLCanvasElement };

/** On the screen, whatever the size of the picture. */
const penPx = 22;

export function PaintSurface({ size, marks, disabled, onMark }: PaintSurfaceProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const stroke = useRef<PaintMark | undefined>(undefined);

  function draw(): void {
    const pen = canvas.current?.getContext('2d');
    pen?.clearRect(0, 0, size.width, size.height);
    if (pen) drawMarks(pen, stroke.current ? [...marks, stroke.current] : marks);
  }
  useLayoutEffect(draw);

  function start(event: Press): void {
    if (disabled || event.button !== 0 || !event.isPrimary) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const width = Math.max(2, penPx * scaleOf(event.currentTarget));
    stroke.current = { tool: 'pen', width, points: [pointOf(event)] };
    draw();
  }

  function move(event: Press): void {
    if (!stroke.current || !event.isPrimary) return;
    stroke.current.points.push(pointOf(event));
    draw();
  }

  function end(mark: PaintMark | undefined): void {
    stroke.current = undefined;
    if (mark) onMark(mark);
    else draw();
  }

  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label="Image – paint over anything private"
      aria-disabled={disabled}
      {...size}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={({ isPrimary }) => isPrimary && stroke.current && end(stroke.current)}
      onPointerCancel={({ isPrimary }) => isPrimary && end(undefined)}
    />
  );
}

/** Pixels of the canvas in one of the screen. */
function scaleOf(canvas: HTMLCanvasElement): number {
  return canvas.width / Math.max(1, canvas.getBoundingClientRect().width);
}

function pointOf({ currentTarget: canvas, clientX, clientY }: Press): [x: number, y: number] {
  const { left, top } = canvas.getBoundingClientRect();
  return [(clientX - left) * scaleOf(canvas), (clientY - top) * scaleOf(canvas)];
}
