import { createRequire } from 'node:module';
import { join } from 'node:path';

const runtimeFiles = ['ort-wasm-simd-threaded.wasm', 'ort-wasm-simd-threaded.mjs'];

const modelOfFile = new Map([
  ['silero_vad.onnx', 'silero-vad'],
  ['smart-turn-v3.2-cpu.onnx', 'smart-turn-v3.2-cpu'],
]);

/** Where the files lie with which a page hears speech and the end of a spoken line. */
export function turnFile(name: string, dataDir: string | undefined): string | undefined {
  const model = modelOfFile.get(name);
  if (model) return dataDir && join(dataDir, 'models', 'speech', model, name);
  if (!runtimeFiles.includes(name)) return undefined;
  try {
    return createRequire(import.meta.url).resolve(`onnxruntime-web/${name}`);
  } catch {
    return undefined;
  }
}
