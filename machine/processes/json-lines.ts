import type { Readable } from 'node:stream';
import { tryParseJson } from '../../common/json.ts';
import { mebibyte } from '../../common/sizes.ts';

type JsonLinesProblem = 'invalid_json' | 'line_too_long';

/** Hands on one value for each line of the stream. The first problem is reported and ends the reading. */
export function readJsonLines(
  stream: Readable,
  onMessage: (value: unknown) => void,
  onError: (problem: JsonLinesProblem) => void,
  maxLineChars = 4 * mebibyte,
): void {
  let pending = '';
  let stopped = false;

  function stop(problem: JsonLinesProblem): void {
    stopped = true;
    pending = '';
    onError(problem);
  }

  // The stream keeps flowing after a stop, so that its writer never blocks on a full pipe.
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    if (stopped) return;
    const lines = chunk.split('\n');
    lines[0] = pending + lines[0];
    pending = lines.pop() ?? '';
    for (const line of lines.map((text) => text.trim()).filter(Boolean)) {
      const value = tryParseJson(line);
      if (value === undefined) return stop('invalid_json');
      onMessage(value);
    }
    if (pending.length > maxLineChars) stop('line_too_long');
  });
}
