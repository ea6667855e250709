import { errorData } from '../../../../common/error-data.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { assertPaidUseAllowed } from '../../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../../common/records/account.ts';
import type { Hearing } from '../../../../common/records/hearing.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { refreshPlanLogin } from '../../../models/helper-calls/lean/plan-token.ts';
import { planHeaders } from '../../../models/http/account-headers.ts';
import { modelFetch } from '../../../net/outgoing/model-fetch.ts';
import { mayBeBilled } from '../hearing-errors.ts';
import type { HearingJob, SttWay } from '../hearing-job.ts';
import { markIfPaid, notingCost, skipped } from '../hearing-job.ts';
import type { TranscriptionCall } from '../http/transcribe-pieces.ts';
import { transcribePieces } from '../http/transcribe-pieces.ts';
import { transcriptionPieces, transcriptionPlan } from '../http/transcription-pieces.ts';
import { uploadExtension } from '../http/upload-format.ts';
import { planLoginAccount, planLoginMissing, requirePlanToken } from '../plan-login.ts';

const pieceLimitMs = 45 * secondMs;

/** The ChatGPT plan's own transcription. */
export function planWay(job: HearingJob): SttWay {
  const { services, file } = job;
  const { log, clock } = services;
  const account = planLoginAccount(services);
  if (!account) {
    log.info('plan transcription skipped', { reason: planLoginMissing(services) });
    return skipped('no plan transcription');
  }
  return {
    async run() {
      const startedAt = clock.now();
      const format = uploadExtension(file.mime, file.name) ?? 'other';
      const facts = () => ({ ms: clock.now() - startedAt, bytes: file.size, format });
      try {
        const hearing = await planTranscribe(job, account);
        log.info('plan transcription heard', { chars: hearing.text.length, ...facts() });
        return hearing;
      } catch (error) {
        log.info('plan transcription falls back', { code: errorData(error).code, ...facts() });
        throw notingCost(job, error, account);
      }
    },
  };
}

/** A second pass follows when a refused token could be renewed. */
async function planTranscribe(job: HearingJob, account: Account): Promise<Hearing> {
  const { services, file, hint } = job;
  const { accounts, settings, clock, outside } = services;
  const pieces = await transcriptionPieces(services, file, transcriptionPlan(services, file));
  for (let pass = 1; ; pass++) {
    const login = await requirePlanToken(services, account);
    const call: TranscriptionCall = {
      url: `${outside.addresses.chatGpt}/backend-api/transcribe`,
      key: login.token,
      headers: planHeaders(login),
      language: hint,
      dictation: true,
      fetch: modelFetch(outside),
      timeoutMs: pieceLimitMs,
      before() {
        assertPaidUseAllowed(settings, accounts.get(account.id), 'dictation', { now: clock.now() });
        markIfPaid(job, account);
      },
    };
    try {
      return await transcribePieces(call, pieces);
    } catch (error) {
      const refused = error instanceof OstrelError && error.details?.status === 401;
      const wouldPayTwice = mayBeBilled(notingCost(job, error, account));
      if (!refused || wouldPayTwice || pass > 1 || !(await refreshPlanLogin(services, account))) throw error;
    }
  }
}
