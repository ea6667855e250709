import { join } from 'node:path';
import { turnModels } from '../../common/models/helper-speech-models.ts';
import { speechModelDir } from './speech-model-places.ts';

/** They run the models in the page. */
export const modelRunnerFiles = ['ort-wasm-simd-threaded.wasm', 'ort-wasm-simd-threaded.mjs'];

interface TurnFolders {
  /** Of the built pages; the build puts the model runner beside it. */
  ui: string;
  /** The company's. */
  data: string | undefined;
}

/** Where the files lie with which a page hears speech and the end of a spoken line. */
export function turnFile(name: string, { ui, data }: TurnFolders): string | undefined {
  const model = turnModels.find(({ files }) => files[0] === name);
  if (model) return data && join(speechModelDir(data, model), name);
  return modelRunnerFiles.includes(name) ? join(ui, '..', 'turn', name) : undefined;
}
