import { OstrelError } from '../../../../common/errors.ts';
import { asObject, tryParseJson } from '../../../../common/json.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import { redactGiven } from '../../../../common/redaction/redact-tokens.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { accountHeaders } from '../../../models/http/account-headers.ts';
import { readErrorBody } from '../../../models/http/read-body.ts';
import { refusalIn } from '../../../models/http/refusal-in.ts';
import { mayHaveBeenSent } from '../../../net/outgoing/may-have-been-sent.ts';
import type { ModelFetch } from '../../../net/outgoing/stream-fetch.ts';
import { phaseDetails } from '../../making/http/error-marks.ts';
import { readCapped } from '../../making/http/read-capped.ts';
import { sendRequest } from '../../making/http/send-request.ts';
import { noUsableText, usableText, withDetails, worded } from '../hearing-errors.ts';
import type { AudioPiece, AudioPieces } from './transcription-pieces.ts';

export interface TranscriptionCall {
  url: string;
  key?: string;
  headers?: Record<string, string>;
  model?: string;
  language?: string;
  /** The person's names and terms. */
  prompt?: string;
  /** An empty text is an answer. */
  dictation: boolean;
  fetch: ModelFetch;
  /** For each piece. */
  timeoutMs: number;
  /** Runs before each piece, and throws where it would be paid use that is off. */
  before?(): void;
}

const timedOutText = 'The transcription timed out. Try again when the connection is better.';

/** A failure has a phase once the provider may have worked on any piece. */
export async function transcribePieces(
  call: TranscriptionCall,
  { count, piece, partial }: AudioPieces,
): Promise<Pick<Hearing, 'text' | 'partial'>> {
  const texts: string[] = [];
  try {
    for (let index = 0; index < count; index++) texts.push(await transcribePiece(call, piece(index)));
    const text = texts.filter(Boolean).join(' ');
    if (!text && !call.dictation) throw noUsableText();
    return { text, ...(partial && { partial }) };
  } catch (error) {
    throw texts.length > 0 ? withDetails(error, phaseDetails('answered')) : worded(error);
  }
}

export async function transcribePiece(call: TranscriptionCall, piece: AudioPiece): Promise<string> {
  const form = new Response(formOf(call, piece));
  const body = new Uint8Array(await form.arrayBuffer());
  const headers = {
    'Content-Type': form.headers.get('content-type') ?? '',
    ...accountHeaders(call.key),
    ...call.headers,
  };
  call.before?.();
  const deadline = new AbortController();
  const { signal } = deadline;
  const timer = unrefTimers.set(() => deadline.abort(), call.timeoutMs);
  try {
    const response = await sendRequest(call.fetch, call.url, { method: 'POST', headers, body, signal }, 0).catch(
      (error) => {
        const details = mayHaveBeenSent(error) ? phaseDetails('sent') : undefined;
        throw new OstrelError('unavailable', 'Could not reach the transcription service.', { details });
      },
    );
    if (!response.ok) {
      const known = refusalIn(await readErrorBody(response), Date.now());
      throw known ? new OstrelError(known.code, known.message, known) : statusError(response.status);
    }
    const text = await readTranscript(response, signal).catch((error) => {
      throw withDetails(error, phaseDetails('answered'));
    });
    return redactGiven(text, [call.key]).trim();
  } catch (error) {
    throw signal.aborted ? new OstrelError('timeout', timedOutText, { details: phaseDetails('sent') }) : error;
  } finally {
    unrefTimers.clear(timer);
  }
}

function formOf({ model, language, prompt }: TranscriptionCall, { bytes, mime, name }: AudioPiece): FormData {
  const form = new FormData();
  form.set('file', new Blob([new Uint8Array(bytes)], { type: mime }), name);
  if (model) {
    form.set('model', model);
    form.set('response_format', 'json');
  }
  if (language) form.set(/^gpt-transcribe/i.test(model ?? '') ? 'languages[]' : 'language', language);
  if (prompt) form.set('prompt', prompt);
  return form;
}

async function readTranscript(response: Response, signal: AbortSignal): Promise<string> {
  if (!response.body) throw new OstrelError('unavailable', 'The transcription returned no answer.');
  const { text } = asObject(tryParseJson(String(await readCapped(response, mebibyte, 'Transcription', signal))));
  if (typeof text === 'string') return usableText(text.trim());
  throw new OstrelError('unavailable', 'The transcription provider returned an invalid answer.');
}

function statusError(status: number): OstrelError {
  if (status === 401 || status === 403) {
    const text = 'The transcription provider rejected the account. Reconnect it in Settings › Models.';
    return new OstrelError('unavailable', text, { details: { status } });
  }
  // It may take the same audio later.
  if (status >= 500) {
    const text = `The transcription service has a fault right now (HTTP ${status}). Try again later.`;
    return new OstrelError('unavailable', text);
  }
  return status === 429
    ? new OstrelError('rate_limited', 'The transcription provider limit was reached. Try again later.')
    : new OstrelError(
        'bad_request',
        'The transcription service did not accept the audio. Check the speech-to-text model (routing.stt in settings.json).',
      );
}
