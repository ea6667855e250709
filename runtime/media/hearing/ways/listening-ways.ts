import { secondMs } from '../../../../common/time/durations.ts';
import { audioFormat, maxAudioBytes } from '../../../engines/api/compatible/chat-content.ts';
import { listenRunner } from '../../../models/helper-calls/listen-runner.ts';
import type { MediaRouteResult } from '../../making/routes/media-route.ts';
import { dictationContext } from '../dictation-context.ts';
import type { HearingJob, SttWay } from '../hearing-job.ts';
import { requireWords, skipped } from '../hearing-job.ts';
import { uploadExtension } from '../http/upload-format.ts';
import { listenerReady, loginWay } from '../stt-ways.ts';
import { cleanTranscript, transcriberPrompt } from '../transcriber-prompt.ts';

const listenLimitMs = 120 * secondMs;

/** A chat model that takes audio. It never uses a paid account. */
export function listenerWay(job: HearingJob): SttWay {
  const { services, file } = job;
  const { id, name, mime, size } = file;
  return {
    skip: () =>
      audioFormat(mime, name) && size <= maxAudioBytes && listenerReady(services, job.bound.nearby)
        ? undefined
        : 'no listening model',
    async run() {
      const audio = { type: 'audio', path: await services.files.local(id), name, mime } as const;
      const listen = listenRunner(services, { bound: job.bound, timeoutMs: listenLimitMs });
      const { text } = await listen({ audio, allowPaid: false, ...promptOf(job) });
      return requireWords(job, { text: cleanTranscript(text) });
    },
  };
}

/** A coding CLI that hears on its subscription. */
export function cliLoginWay(job: HearingJob, route: MediaRouteResult): SttWay {
  const { services, file } = job;
  const pick = loginWay(services, route);
  const extension = uploadExtension(file.mime, file.name);
  if (!pick) return skipped('no plan login that hears');
  if (!extension || file.size > (pick.login.maxBytes ?? file.size)) return skipped('cannot read this recording');
  return {
    async run() {
      const path = await services.files.local(file.id);
      const text = await pick.login.run(services, pick.account, { path, extension, ...promptOf(job) });
      return requireWords(job, { text: cleanTranscript(text) });
    },
  };
}

function promptOf({ services, dictation, hint, chatId, before, live }: HearingJob) {
  return transcriberPrompt(
    hint,
    dictation ? { ...dictationContext(services, chatId, before), alternatives: !live } : undefined,
  );
}
