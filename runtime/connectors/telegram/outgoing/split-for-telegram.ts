import { firstChars } from '../../../../common/text/cut-text.ts';

const maxMessageChars = 4096;

/** Texts that Telegram takes, cut where a reader would pause. */
export function splitForTelegram(text: string, max = maxMessageChars): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > max) {
    const piece = rest.slice(0, cutPoint(rest, max));
    pieces.push(piece.trimEnd());
    rest = rest.slice(piece.length).trimStart();
  }
  return [...pieces, rest.trimEnd()].filter(Boolean);
}

function cutPoint(text: string, max: number): number {
  const points = ['\n\n', '\n', ' '].map((pause) => text.lastIndexOf(pause, max));
  return points.find((point) => point >= max / 2) ?? firstChars(text, max).length;
}
