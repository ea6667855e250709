import { statSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { throwUnavailable } from '../../../../common/errors.ts';
import { SharedWork } from '../../../../common/shared-work.ts';
import { speechModelDir, speechModelPartPath, speechModelsDir } from '../../../../machine/files/speech-model-places.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import { sha256OfFile } from '../../store/file-pieces.ts';
import { downloadSpeechModel } from './download-speech-model.ts';
import type { InstallOptions } from './install-options.ts';
import type { InstallableModel } from './installed-model.ts';
import { installBytes, isSpeechModelInstalled, markInstalled } from './installed-model.ts';
import { noteChecksums } from './model-damage.ts';
import { unpackModel } from './unpack-model.ts';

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
