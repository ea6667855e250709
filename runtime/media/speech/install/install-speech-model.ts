import { execFile } from 'node:child_process';
import { lstatSync, statSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { promisify } from 'node:util';
import { attempt } from '../../../../common/attempt.ts';
import { OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { open } from '../../../../machine/files/open-file.ts';
import {
  speechModelDir,
  speechModelPartPath,
  speechModelsDir,
  speechModelUnpackDir,
} from '../../../../machine/files/speech-model-places.ts';
import { idleStopper } from '../../../../machine/processes/idle-stopper.ts';
import type { Environment } from '../../../outside/addresses.ts';
import type { Outside } from '../../../outside/outside.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import { sha256OfFile } from '../../store/file-pieces.ts';
import type { InstallOptions } from './install-options.ts';
import { type InstallableModel, installBytes, isSpeechModelInstalled, markInstalled } from './installed-model.ts';
import { noteChecksums } from './model-damage.ts';

const spareBytes = 50e6;

const installs = new SharedWork<void>();

/** Downloads a model, checks it and puts it in place. Calls for a model that is being installed share that install. */
export function installSpeechModel(model: InstallableModel, options: InstallOptions): Promise<void> {
  return installs.run(speechModelPartPath(options.dataDir, model), () => install(model, options));
}

export function isBeingInstalled(dataDir: string, model: InstallableModel): boolean {
  return installs.has(speechModelPartPath(dataDir, model));
}

async function install(model: InstallableModel, options: InstallOptions): Promise<void> {
  const { dataDir, clock, progress } = options;
  const { label, download, files } = model;
  await mkdir(speechModelsDir(dataDir), { recursive: true });
  if (isSpeechModelInstalled(dataDir, model)) return;

  const part = speechModelPartPath(dataDir, model);
  const have = await usableBytes(part, download.bytes);
  requireDiskSpace(model, have, options);
  if (have < download.bytes) await downloadSpeechModel(model, have, options);
  if ((await sha256OfFile(part)) !== download.sha256) {
    await rm(part, { force: true });
    throwUnavailable(`The download of ${label} was damaged (its checksum does not match). Try again.`);
  }

  progress?.('unpacking', download.bytes, download.bytes);
  if (download.format === 'file') {
    const folder = speechModelDir(dataDir, model);
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder);
    await rename(part, join(folder, download.file ?? files[0]));
  } else {
    await unpackModel(model, download.folder, options);
    await noteChecksums(dataDir, model);
  }
  markInstalled(dataDir, model, clock.now());
}

async function usableBytes(part: string, wholeBytes: number): Promise<number> {
  const size = statSync(part, { throwIfNoEntry: false })?.size ?? 0;
  if (size <= wholeBytes) return size;
  await rm(part);
  return 0;
}

function requireDiskSpace(model: InstallableModel, have: number, options: InstallOptions): void {
  const { dataDir, freeBytes = freeDiskBytes } = options;
  const need = installBytes(model) - have + spareBytes;
  const free = attempt(() => freeBytes(speechModelsDir(dataDir)));
  if (free === undefined || free >= need) return;
  throwUnavailable(
    `Not enough disk space for ${model.label}: it needs about ${Math.ceil(need / 1e6)} MB, ${Math.floor(free / 1e6)} MB are free.`,
  );
}

const stallMs = 60_000;
const reportEveryMs = 500;
const resumes = 'it continues where it stopped.';

/** Completes the part file, which holds `have` bytes. Only a download that is too large loses the part. */
async function downloadSpeechModel(model: InstallableModel, have: number, options: InstallOptions): Promise<void> {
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
        if (Math.abs(clock.now() - reportedAt) >= reportEveryMs) report();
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

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true });

/** On Windows another tar on the path, such as Git's, reads a drive letter as a host name. */
function tarProgram(platform: NodeJS.Platform, env: Environment): string {
  return platform === 'win32' ? win32.join(env.SystemRoot || 'C:\\Windows', 'System32', 'tar.exe') : 'tar';
}

/** Makes the archive's `topFolder` the model's folder. The part file stays when a second try may succeed with it. */
async function unpackModel(model: InstallableModel, topFolder: string, options: InstallOptions): Promise<void> {
  const { dataDir, outside, signal } = options;
  const part = speechModelPartPath(dataDir, model);
  const unpackDir = speechModelUnpackDir(dataDir, model);
  const [unpacked, folder] = [join(unpackDir, topFolder), speechModelDir(dataDir, model)];
  let missing: string | undefined;
  try {
    await removeFolder(unpackDir);
    await mkdir(unpackDir);
    await promisify(execFile)(tarProgram(process.platform, outside.env), ['-xjf', part, '-C', unpackDir], {
      env: outside.env,
      timeout: 15 * minuteMs,
      maxBuffer: mebibyte,
      windowsHide: true,
      signal,
    });
    missing = model.files.find((file) => !holdsFile(unpacked, file));
    if (!missing) {
      await removeFolder(folder);
      await rename(unpacked, folder);
    }
  } catch {
    throwUnavailable(`${model.label} could not be unpacked on this PC.`);
  } finally {
    await removeFolder(unpackDir).catch(() => {});
  }
  await rm(part, { force: true });
  if (missing) throwUnavailable(`The download of ${model.label} is missing ${missing}.`);
}

/** A link does not count: it could lead anywhere on this PC. */
function holdsFile(folder: string, name: string): boolean {
  const file = attempt(() => lstatSync(join(folder, name)));
  return !!file?.isFile() && file.size > 0 && lstatSync(folder).isDirectory();
}
