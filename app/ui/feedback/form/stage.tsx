import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { drawMarks } from '../report/draw-marks.ts';
import { changeFeedback, type FeedbackDraft, type PaintMark } from '../report/feedback-draft.ts';
import { decodePicture } from '../report/fit-image.ts';
import { fittedSize, type PictureSize } from '../report/picture-size.ts';

/** The picture that is shown large, with the marks on it. */
export function pictureOnStage({ onStage, shot, marks, photos }: FeedbackDraft) {
  return onStage === null ? { src: shot, marks } : photos.find(({ id }) => id === onStage);
}

/** A picture that does not go with the report is shown pale, and cannot be painted. */
export function stageIsOff({ onStage, withShot }: FeedbackDraft): boolean {
  return onStage === null && !withShot;
}

export function changeMarks({ onStage, ...draft }: FeedbackDraft, change: (marks: PaintMark[]) => PaintMark[]): void {
  const photos = draft.photos.map((photo) => (photo.id === onStage ? { ...photo, marks: change(photo.marks) } : photo));
  changeFeedback(onStage === null ? { marks: change(draft.marks) } : { photos });
}

/** `still` when its report is on its way. */
export function Stage({ draft, still }: { draft: FeedbackDraft; still: boolean }) {
  const picture = pictureOnStage(draft);
  const src = picture?.src;
  const [size, setSize] = useState<PictureSize>();
  useEffect(() => {
    let current = true;
    setSize(undefined);
    if (src) {
      decodePicture(src).then(
        ({ naturalWidth: width, naturalHeight: height }) => current && setSize(fittedSize({ width, height })),
        () => {},
      );
    }
    return () => void (current = false);
  }, [src]);

  if (!picture || !src) return <div class="feedback-stage" />;
  const off = stageIsOff(draft);
  return (
    <div class="feedback-stage">
      <div class="picture" data-off={off || undefined} style={size && { '--ratio': size.width / size.height }}>
        <img src={src} alt="" />
        {size && (
          <PaintSurface
            size={size}
            marks={picture.marks}
            disabled={off || still}
            onMark={(mark) => changeMarks(draft, (marks) => [...marks, mark])}
          />
        )}
      </div>
    </div>
  );
}

interface PaintSurfaceProps {
  size: PictureSize;
  marks: readonly PaintMark[];
  disabled: boolean;
  onMark(mark: PaintMark): void;
}

type Press = PointerEvent & { currentTarget: HTMLCanvasElement };

/** On the screen, whatever the size of the picture. */
const penPx = 22;

function PaintSurface({ size, marks, disabled, onMark }: PaintSurfaceProps) {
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
