import type { ErrorData } from '../../common/errors.ts';
import { brief } from '../../common/text/cut-text.ts';
import { whyEnded } from './journal/why-ended.ts';

const maxRetryNote = 200;

const whatHappened = {
  stall: 'was cut off after the model had gone quiet',
  switched_off: 'stopped because its account was switched off',
  session: 'lost its session',
  restart: 'was cut off (the app restarted)',
  limit: 'stopped at a usage limit',
  timeout: 'timed out',
  unavailable: 'stopped because no model was available',
  cut: 'was interrupted',
  error: 'failed',
};

export type RunErrorKind = keyof typeof whatHappened;

/** Of an engine's error, or of the text that a run keeps of it. */
export function runErrorKind(error: ErrorData | string): RunErrorKind {
  const { code, message, details }: ErrorData =
    typeof error === 'string' ? { code: 'internal', message: error } : error;
  if (whyEnded({ error: message }) === 'shutdown' || details?.stopKind === 'shutdown') return 'restart';
  if (details?.quietMs !== undefined) return 'stall';
  if (details?.switchedOff) return 'switched_off';
  if (details?.rebase) return 'session';
  if (code === 'rate_limited') return 'limit';
  if (details?.noModel) return 'unavailable';
  if (details?.timedOut || (code === 'timeout' && !details?.local)) return 'timeout';
  return code === 'cancelled' ? 'cut' : 'error';
}

/** What an agent reads when it takes work up again; `on` is the title of the task. */
export function retryNote({ cause, on, detail }: { cause: RunErrorKind; on?: string; detail?: string }): string {
  const head = `My last turn${on ? ` on "${brief(on, 60)}"` : ''} ${whatHappened[cause]}`;
  const tail = '. I continue where I stopped.';
  const why = brief(detail ?? '', maxRetryNote - head.length - tail.length - ' ()'.length);
  return `${head}${why && ` (${why})`}${tail}`;
}

/** Whether a paragraph of a wake's note tells of an earlier failed turn: a newer such note replaces it. */
export function isRetryNote(text: string): boolean {
  return (
    text.length <= maxRetryNote &&
    /^My last (?:turn|attempt on this part).*[.!?…] I (?:continue|am running|run|check|start)/s.test(text)
  );
}
