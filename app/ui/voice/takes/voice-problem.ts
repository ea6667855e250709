import type { Method } from '../../../../common/methods/methods.ts';
import { sttDownloadProblem } from '../../data/speech-models.ts';
import { needsHttps } from '../../foundation/link/needs-https.ts';
import { isAllowed, session } from '../../foundation/link/session.ts';
import { limitedApp } from '../../foundation/platform.ts';

/** Why nobody can dictate here. */
export function dictationProblem(): string | undefined {
  if (limitedApp) return 'Dictation is unavailable in this app.';
  if (navigator.mediaDevices && 'AudioContext' in globalThis) return undefined;
  return isSecureContext ? 'This browser cannot record audio.' : needsHttps('The microphone');
}

/** Why no speech can become text here. It may still be recorded. */
export function voiceProblem(): string | undefined {
  return callProblem('voice.transcribe') ?? callProblem('files.upload') ?? dictationProblem() ?? sttDownloadProblem();
}

function callProblem(method: Method): string | undefined {
  if (isAllowed(method)) return undefined;
  return session.value ? 'You may not turn speech into text here.' : 'The connection is down.';
}
