import { join } from 'node:path';
import { throwUnavailable } from '../../../../common/errors.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';
import type { InstallOptions } from '../../../media/speech/install/install-options.ts';
import { installSpeechModel } from '../../../media/speech/install/install-speech-model.ts';
import { installedChecksum } from '../../../media/speech/install/installed-model.ts';
import { readErrorBody } from '../../../models/http/read-body.ts';

const repository = 'Xenova/paraphrase-multilingual-MiniLM-L12-v2';
const revision = '2c4055b12046f11709e9df2c122e59ffbdc2f900';

interface ModelFile {
  id: string;
  label: string;
  file: string;
  /** In the repository. */
  path: string;
  bytes: number;
}

export const embeddingTokenizer: ModelFile = {
  id: 'embedding-minilm-l12-tokenizer',
  label: "the embedding model's tokenizer",
  file: 'tokenizer.json',
  path: 'tokenizer.json',
  bytes: 17_082_913,
};

/** The int8 export of the sentence-transformers model; licence: https://www.apache.org/licenses/LICENSE-2.0 */
export const embeddingModel: ModelFile = {
  id: 'embedding-minilm-l12-int8',
  label: 'the embedding model',
  file: 'model_int8.onnx',
  path: 'onnx/model_int8.onnx',
  bytes: 118_054_609,
};

export function modelFilePath(dataDir: string, model: ModelFile): string {
  return join(speechModelDir(dataDir, model), model.file);
}

/** Does nothing for a file that is installed. */
export async function installModelFile(model: ModelFile, options: InstallOptions): Promise<void> {
  const { id, label, file, path } = model;
  if (installedChecksum(options.dataDir, { id, files: [file] })) return;
  const { sha256, bytes } = await committedFacts(model, options);
  await installSpeechModel(
    {
      id,
      label,
      files: [file],
      sizeMb: Math.ceil(bytes / 1e6),
      download: {
        site: 'modelHub',
        path: `${repository}/resolve/${revision}/${path}`,
        format: 'file',
        file,
        sha256,
        bytes,
      },
    },
    options,
  );
}

/** What the pinned revision holds in the place of a large file: a few lines with its checksum and its size. */
async function committedFacts({ label, path, bytes: mostBytes }: ModelFile, { outside, signal }: InstallOptions) {
  const url = `${outside.addresses.modelHub}/${repository}/raw/${revision}/${path}`;
  const pointer = await fetch(url, { signal: timeLimit(minuteMs, signal), redirect: 'error' }).then(
    readErrorBody,
    () => '',
  );
  const [, sha256, size] = /^oid sha256:([\da-f]{64})\nsize (\d+)$/m.exec(pointer) ?? [];
  if (!sha256 || Number(size) > mostBytes)
    throwUnavailable(`Could not download ${label}. Check the connection and try again.`);
  return { sha256, bytes: Number(size) };
}
