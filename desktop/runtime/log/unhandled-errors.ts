import type { EventEmitter } from 'node:events';
import { basename } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';

const maxKeys = 50;
const maxMessageChars = 160;
/** May be a token or a key. */
const longWord = /[\w+/=-]{24,}/g;

/** Errors that nothing caught are written down, each at most once a minute, and the process goes on. */
export function logUnhandledErrors(source: EventEmitter, line: (text: string) => void, clock: Clock = systemClock) {
  const written = new Map<string, { at: number; heldBack: number }>();
  const note = (kind: 'exception' | 'rejection', thrown: unknown) => {
    const key = describe(kind, thrown);
    const last = written.get(key);
    const at = clock.now();
    if (last && at - last.at < minuteMs) {
      last.heldBack++;
      return;
    }
    written.delete(key);
    written.set(key, { at, heldBack: 0 });
    for (const oldest of written.keys()) {
      if (written.size <= maxKeys) break;
      written.delete(oldest);
    }
    line(`unhandled ${key}${last?.heldBack ? ` – ${last.heldBack} more since the last line` : ''}`);
  };
  source.on('uncaughtException', (error: unknown, origin: unknown) => {
    attempt(() => note(origin === 'unhandledRejection' ? 'rejection' : 'exception', error));
  });
  source.on('unhandledRejection', (reason: unknown) => void attempt(() => note('rejection', reason)));
}

function describe(kind: string, thrown: unknown): string {
  const isError = thrown instanceof Error;
  const said = isError ? thrown.message : typeof thrown === 'string' ? thrown : '';
  const message = firstChars(oneLine(said).replace(longWord, '…'), maxMessageChars);
  const place = isError ? placeOf(thrown.stack ?? '') : undefined;
  return `${kind}: ${isError ? thrown.name : typeof thrown}${message && `: ${message}`}${place ? ` (${place})` : ''}`;
}

/** "file.js:12:5" */
function placeOf(stack: string): string | undefined {
  for (const line of stack.split('\n').slice(1)) {
    const [, file, at] = /([^\s(]+):(\d+:\d+)\)?$/.exec(line) ?? [];
    if (file && at) return `${basename(file)}:${at}`;
  }
  return undefined;
}
