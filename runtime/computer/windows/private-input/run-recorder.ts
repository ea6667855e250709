import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { WindowRecord } from '../../../../common/desktop/hands.ts';
import { throwUnavailable } from '../../../../common/errors.ts';
import { asObject, asObjects, tryParseJson } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import type { ComputerActor } from '../../computer-actor.ts';

const results = ['done', 'cancelled', 'timeout', 'unavailable', 'error'] as const;

export interface RecorderAnswer {
  result: (typeof results)[number];
  message?: string;
  /** In points of the screen. */
  strokes: { t: unknown; d: unknown; p: unknown[][] }[];
}

/** For the person to begin and to finish. */
const recordingSeconds = 90;
const graceMs = 30 * secondMs;
const keptChars = 200_000;

/** The person enters something in one window, in front of a red frame. Agents see nothing and touch nothing meanwhile. */
export async function runRecorder(
  { computer, supervisor, paths, settings }: Pick<Services, 'computer' | 'supervisor' | 'paths' | 'settings'>,
  window: WindowRecord & Required<Pick<WindowRecord, 'rect'>>,
  { caller, signal }: { caller: ComputerActor; signal: AbortSignal },
): Promise<RecorderAnswer> {
  const script = join(paths.resources, 'computer', 'windows-record.ps1').replace(/\.asar(?=[\\/])/, '.asar.unpacked');
  if (!existsSync(script)) {
    throwUnavailable('This build of Tamsel comes without its recorder for private input. Nothing was recorded.');
  }
  const german = /^(de|german|deutsch)/i.test(settings.get().profile.language);
  const request = Buffer.from(JSON.stringify({ seconds: recordingSeconds, rect: window.rect, german }));
  const endTurn = computer.lease.begin(caller, window.hwnd);
  const recorder = supervisor.spawn({
    command: 'powershell.exe',
    args: [
      '-NoLogo',
      '-NoProfile',
      '-NonInteractive',
      '-ExecutionPolicy',
      'Bypass',
      '-File',
      script,
      '-Request',
      request.toString('base64'),
    ],
    owner: 'computer:record-input',
    kind: 'light',
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const end = () => void recorder.release();
  const timer = setTimeout(end, recordingSeconds * secondMs + graceMs).unref();
  computer.recording = true;
  signal.addEventListener('abort', end);
  try {
    let said = '';
    recorder.child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      said = (said + text).slice(-keptChars);
    });
    recorder.child.stderr?.resume();
    await new Promise((resolve) => recorder.child.once('close', resolve).once('error', resolve));
    return signal.aborted ? { result: 'cancelled', strokes: [] } : readRecorderAnswer(said);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', end);
    computer.recording = false;
    endTurn();
  }
}

/** The last line that is an answer; a recorder that says none failed. */
export function readRecorderAnswer(said: string): RecorderAnswer {
  const line = said.split(/\r?\n/).findLast((one) => one.trim().startsWith('{'));
  const { result, message, strokes } = asObject(tryParseJson(line ?? ''));
  return {
    result: results.find((known) => known === result) ?? 'error',
    ...(typeof message === 'string' && { message: firstChars(message, 300) }),
    strokes: asObjects(strokes).map(({ t, d, p }) => ({ t, d, p: Array.isArray(p) ? p.filter(Array.isArray) : [] })),
  };
}
