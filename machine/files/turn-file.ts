import { createRequire } from 'node:module';
import { join } from 'node:path';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { speechModelDir } from './speech-model-places.ts';

const runtimeFiles = ['ort-wasm-simd-threaded.wasm', 'ort-wasm-simd-threaded.mjs'];

/** Where the files lie with which a page hears speech and the end of a spoken line. */
export function turnFile(name: string, dataDir: string | undefined): string | undefined {
  const model = turnModels.find(({ files }) => files[0] === name);
  if (model) return dataDir && join(speechModelDir(dataDir, model), name);
  if (!runtimeFiles.includes(name)) return undefined;
  try {
    return createRequire(import.meta.url).resolve(`onnxruntime-web/${name}`);
  } catch {
    return undefined;
  }
}
