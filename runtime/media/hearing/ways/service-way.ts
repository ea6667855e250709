import { errorText, OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { assertPaidUseAllowed } from '../../../../common/models/accounts/paid-use.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import type { Services } from '../../../services.ts';
import type { MediaChoice, MediaRouteResult } from '../../making/routes/media-route.ts';
import { vocabularyOf } from '../dictation-context.ts';
import type { HearingJob, SttWay } from '../hearing-job.ts';
import { markIfPaid, notingCost, skipped } from '../hearing-job.ts';
import { transcribePieces } from '../http/transcribe-pieces.ts';
import { transcriptionPieces, transcriptionPlan } from '../http/transcription-pieces.ts';
import { hasTranscriptionEndpoint } from '../stt-ways.ts';

const pieceLimitMs = 120 * secondMs;

/** An account's own transcription endpoint. */
export function serviceWay(job: HearingJob, { choice }: MediaRouteResult): SttWay {
  return choice ? { run: () => endpoint(job, choice) } : skipped('no speech-to-text model chosen');
}

async function endpoint(job: HearingJob, { accountId, model }: MediaChoice): Promise<Hearing> {
  const { services, file, hint, dictation } = job;
  const { accounts, settings, clock, outside } = services;
  const account = usableAccount(services, accountId);
  const url = transcriptionUrl(account);
  const plan = transcriptionPlan(services, file);
  const checkPaidUse = () =>
    assertPaidUseAllowed(settings, usableAccount(services, accountId), 'transcription', { now: clock.now(), model });
  const before = () => {
    checkPaidUse();
    markIfPaid(job, account, model);
  };
  checkPaidUse();
  try {
    const key = await accounts.apiKey(account);
    const call = { url, key, model, language: hint, prompt: vocabularyOf(services), dictation, before };
    const pieces = await transcriptionPieces(services, file, plan);
    return await transcribePieces({ ...call, fetch: modelFetch(outside), timeoutMs: pieceLimitMs }, pieces);
  } catch (error) {
    services.catalog.hearRefusal(account, model, error);
    throw notingCost(job, error, account, model);
  }
}

function usableAccount({ accounts }: Services, id: string): Account {
  const account = accounts.get(id);
  if (!account?.enabled) {
    const text = 'The speech-to-text account is not available. Turn it on or connect another one (Settings › Models).';
    throw new OstrelError('unavailable', text);
  }
  if (hasTranscriptionEndpoint(account)) return account;
  throwBadRequest(
    'This account offers no transcription endpoint. Connect an OpenAI or OpenAI-compatible account (Settings › Models).',
  );
}

function transcriptionUrl(account: Account): string {
  try {
    return `${serverBaseUrl(account)}/audio/transcriptions`;
  } catch (error) {
    throwBadRequest(errorText(error) || 'The transcription account has no valid server URL.');
  }
}
