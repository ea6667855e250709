import { fullTime, timeOfDay } from '../../../../controls/time-texts.ts';
import type { Line } from '../../../../data/lines/line.ts';

interface StatusWordsProps {
  line: Line;
  text: string;
  title?: string;
  onClick?(): void;
}

/** One status line: a button where it leads somewhere. */
export function StatusWords({ line, text, title, onClick }: StatusWordsProps) {
  const words = (
    <>
      {text} · <time title={fullTime(line.createdAt)}>{timeOfDay(line.createdAt)}</time>
    </>
  );
  if (!onClick) return <p>{words}</p>;
  return (
    <button type="button" class="touch-target" title={title} onClick={onClick}>
      {words}
    </button>
  );
}
