import { firstChars } from '../../../../common/text/cut-text.ts';

const maxWeight = 1800;
const leastWeightToCut = 500;
const maxOverlap = 200;
const leastSlice = 200;
const wideCharacter = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/g;

interface Chunk {
  text: string;
  from: number;
  to: number;
}

interface Line {
  text: string;
  number: number;
  weight: number;
}

/** Overlapping chunks of whole lines, cut at a heading or a blank line where there is one. */
export function chunkText(text: string): Chunk[] {
  const chunks: Chunk[] = [];
  let lines: Line[] = [];
  let weight = 0;
  let hasNews = false;
  const cut = () => {
    const joined = lines.map((line) => line.text).join('\n');
    chunks.push({ text: joined.trim(), from: lines[0]?.number ?? 0, to: lines.at(-1)?.number ?? 0 });
    const overlap: Line[] = [];
    weight = 0;
    for (const line of lines.reverse()) {
      if (weight + line.weight > maxOverlap) break;
      overlap.unshift(line);
      weight += line.weight;
    }
    lines = overlap;
    hasNews = false;
  };

  for (const line of splitLongLines(text)) {
    const isBlank = !line.text.trim();
    const isBreak = weight >= leastWeightToCut && (isBlank || /^#{1,6}\s/.test(line.text));
    if (hasNews && (isBreak || weight + line.weight > maxWeight)) cut();
    lines.push(line);
    weight += line.weight;
    hasNews ||= !isBlank;
  }
  if (hasNews) cut();
  return chunks;
}

/** A Chinese, Japanese or Korean character says about as much as four letters. */
function textWeight(text: string): number {
  return text.length + 3 * (text.match(wideCharacter)?.length ?? 0) + 1;
}

function* splitLongLines(whole: string): Generator<Line> {
  for (const [index, line] of whole.split(/\r\n?|\n/).entries()) {
    const [number, weight] = [index + 1, textWeight(line)];
    if (weight <= maxWeight) {
      yield { text: line, number, weight };
      continue;
    }
    const size = Math.max(leastSlice, Math.floor((maxWeight * line.length) / weight));
    for (let at = 0; at < line.length; ) {
      const text = firstChars(line.slice(at, at + size + 1), size);
      yield { text, number, weight: textWeight(text) };
      at += text.length;
    }
  }
}
