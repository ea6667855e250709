import { rm } from 'node:fs/promises';
import { OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { open } from '../../../../machine/files/open-file.ts';
import { speechModelPartPath } from '../../../../machine/files/speech-model-places.ts';
import { idleStopper } from '../../../../machine/processes/idle-stopper.ts';
import type { Outside } from '../../../outside/outside.ts';
import type { InstallOptions } from './install-options.ts';
import type { InstallableModel } from './installed-model.ts';

const stallMs = 60_000;
const reportEveryMs = 500;
const resumes = 'it continues where it stopped.';

/** Completes the part file, which holds `have` bytes. Only a download that is too large loses the part. */
export async function downloadSpeechModel(
  model: InstallableModel,
  have: number,
  options: InstallOptions,
): Promise<void> {
  const { dataDir, clock, progress, timers = unrefTimers } = options;
  const { label, download } = model;
  const part = speechModelPartPath(dataDir, model);
  const request = new AbortController();
  const stall = idleStopper({ idleMs: stallMs, timers, stop: () => request.abort() });
  let done = 0;
  let reportedAt = 0;
  const report = () => {
    reportedAt = clock.now();
    progress?.('downloading', done, download.bytes);
  };

  try {
    stall.touch();
    const signal = AbortSignal.any([request.signal, ...(options.signal ? [options.signal] : [])]);
    const { body, from } = await requestRest(model, have, options.outside, signal);
    done = from;
    report();
    const file = await open(part, from > 0 ? 'a' : 'w');
    try {
      for await (const chunk of body) {
        stall.touch();
        done += chunk.length;
        if (done > download.bytes) break;
        await file.writeFile(chunk);
        if (clock.now() - reportedAt >= reportEveryMs) report();
      }
    } finally {
      await file.close();
    }
  } catch (error) {
    if (error instanceof OstrelError) throw error;
    throwUnavailable(
      request.signal.aborted
        ? `The download of ${label} stalled. Try again – ${resumes}`
        : `Could not download ${label}. Check the connection and try again – ${resumes}`,
    );
  } finally {
    stall.clear();
    request.abort();
  }

  if (done > download.bytes) {
    await rm(part, { force: true });
    throwUnavailable(`The download of ${label} is larger than expected.`);
  }
  report();
  if (done < download.bytes)
    throwUnavailable(`The download of ${label} stopped before it finished. Try again – ${resumes}`);
}

/** `from` is where the answer's bytes begin in the file. */
async function requestRest(
  model: InstallableModel,
  have: number,
  outside: Outside,
  signal: AbortSignal,
): Promise<{ body: AsyncIterable<Uint8Array>; from: number }> {
  const { label, download } = model;
  const url = new URL(`${outside.addresses[download.site]}/${download.path}`);
  const headers = { Accept: 'application/octet-stream', ...(have > 0 && { Range: `bytes=${have}-` }) };
  const { status, body, url: finalUrl } = await fetch(url, { headers, signal });
  if (status === 416 && have > 0) {
    await body?.cancel();
    return requestRest(model, 0, outside, signal);
  }
  // Plain HTTP is taken only from a mirror that was itself set as the address.
  const { protocol, origin } = new URL(finalUrl);
  if (protocol !== 'https:' && origin !== url.origin) {
    throwUnavailable(`The download of ${label} was redirected away from HTTPS.`);
  }
  if (!body || !(status === 200 || (status === 206 && have > 0))) {
    throwUnavailable(`The download server answered ${status} for ${label}. Try again later.`);
  }
  return { body, from: status === 206 ? have : 0 };
}
