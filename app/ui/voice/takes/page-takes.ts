// The page's one recording of what is dictated, and what waits here for the runtime.

import { secondMs } from '../../../../common/time/durations.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { uploadFile } from '../../data/files/upload-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith, lostText } from '../../foundation/link/rpc-error.ts';
import { nativeHearing } from '../phone/native-hearing.ts';
import { openMicrophone } from '../sound/open-microphone.ts';
import { openRecordingInput } from '../sound/recording-input.ts';
import { RecordingOutbox } from './recording-outbox.ts';
import { TakeManager, type TakeManagerDeps } from './take-manager.ts';
import { dictationProblem } from './voice-problem.ts';

const noticeMs = 8000;
/** For so long a call waits for the link, and a lost one is back by then, as after an update of the app. */
const shortLossMs = 6 * secondMs;

let lostAt: number | undefined;
rpc.status.subscribe((status) => (lostAt = status === 'open' ? undefined : (lostAt ?? Date.now())));

export const heldRecordings = new RecordingOutbox();

export const takeDeps: TakeManagerDeps = {
  problem: dictationProblem,
  openMicrophone: (onSamples, onLost) =>
    openRecordingInput(
      onSamples,
      (listener) => openMicrophone(listener, { sampleRate: 16_000, blockMs: 32, plain: true }),
      onLost,
    ),
  upload: (recording, name) => uploadFile(recording, name),
  transcribe: (params) => rpc.call('voice.transcribe', params),
  now: Date.now,
  lost: (error) =>
    failedWith(error, 'unavailable') && (!rpc.isOpen || (error instanceof Error && error.message === lostText)),
  offline: () => lostAt !== undefined && Date.now() - lostAt > shortLossMs,
  hold: (recording, name, owner) => heldRecordings.hold(recording, name, owner),
  notice: (notice) => showToast(notice, noticeMs),
  direct: nativeHearing,
};

export const takes = new TakeManager(takeDeps);

addEventListener('pagehide', () => takes.save());
