import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { asObject, asText } from '../../../../common/json.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import { readFileSync, writeFileSync } from '../../../../machine/files/open-file.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';

export type InstallableModel = Pick<LocalSpeechModel, 'id' | 'label' | 'files' | 'download' | 'sizeMb'>;

const manifestName = '.installed.json';

/** A copy of another checksum than the catalogue's counts as not installed. */
export function isSpeechModelInstalled(dataDir: string, model: InstallableModel): boolean {
  return installedChecksum(dataDir, model) === model.download.sha256;
}

/** The checksum with which a model was installed; nothing unless all its files are there. */
export function installedChecksum(dataDir: string, model: Pick<InstallableModel, 'id' | 'files'>): string | undefined {
  const folder = speechModelDir(dataDir, model);
  return attempt(() => {
    const { id, sha256 } = asObject(JSON.parse(readFileSync(join(folder, manifestName), 'utf8')));
    const isWhole = id === model.id && model.files.every((file) => statSync(join(folder, file)).size > 0);
    return isWhole ? asText(sha256) : undefined;
  });
}

/** The last step of an install. */
export function markInstalled(dataDir: string, model: InstallableModel, installedAt: number): void {
  const manifest = { id: model.id, sha256: model.download.sha256, installedAt };
  writeFileSync(join(speechModelDir(dataDir, model), manifestName), JSON.stringify(manifest));
}

export function markUninstalled(dataDir: string, model: InstallableModel): void {
  rmSync(join(speechModelDir(dataDir, model), manifestName), { force: true });
}

/** The disk space that the download and the unpacked model take together. */
export function installBytes({ download, sizeMb }: InstallableModel): number {
  return download.bytes + sizeMb * 1e6;
}
