import { useEffect, useState } from 'preact/hooks';
import { changeFeedback, type FeedbackDraft, type PaintMark } from '../report/feedback-draft.ts';
import { decodePicture } from '../report/fit-image.ts';
import { fittedSize, type PictureSize } from '../report/picture-size.ts';
import { PaintSurface } from './paint-surface.tsx';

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
