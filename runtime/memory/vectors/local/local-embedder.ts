import { createRequire } from 'node:module';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { throwUnavailable } from '../../../../common/errors.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';
import type { InstallOptions } from '../../../media/speech/install/install-options.ts';
import { installSpeechModel } from '../../../media/speech/install/install-speech-model.ts';
import { installedChecksum } from '../../../media/speech/install/installed-model.ts';
import { readErrorBody } from '../../../models/http/read-body.ts';
import { nowhere } from '../../../outside/addresses.ts';
import type { Embedder } from '../embedder.ts';
import { ModelThread } from './model-thread.ts';

const maxFailures = 3;
const stoppedText = 'The embedding model was stopped.';
const repository = 'Xenova/paraphrase-multilingual-MiniLM-L12-v2';
const revision = '2c4055b12046f11709e9df2c122e59ffbdc2f900';

const embeddingTokenizer: ModelFile = {
  id: 'embedding-minilm-l12-tokenizer',
  label: "the embedding model's tokenizer",
  file: 'tokenizer.json',
  path: 'tokenizer.json',
  bytes: 17_082_913,
};

/** The int8 export of the sentence-transformers model; licence: https://www.apache.org/licenses/LICENSE-2.0 */
const embeddingModel: ModelFile = {
  id: 'embedding-minilm-l12-int8',
  label: 'the embedding model',
  file: 'model_int8.onnx',
  path: 'onnx/model_int8.onnx',
  bytes: 118_054_609,
};

interface LocalOptions extends Pick<InstallOptions, 'dataDir' | 'outside' | 'clock'> {
  workerFile?: string;
  idleMs?: number;
}

/** The embedding model of this PC: downloaded at its first use, and run in a thread that ends when it is idle. */
export class LocalEmbedder implements Embedder {
  readonly id = 'local:paraphrase-multilingual-minilm-l12-v2-int8';
  readonly batch = 1;
  readonly remote = false;
  /** Those that have ended stay here until they are gone. */
  readonly #threads = new Set<ModelThread>();
  readonly #stopped = new AbortController();
  #library?: { file?: string };
  #install?: Promise<void>;
  #failures = 0;

  constructor(private readonly options: LocalOptions) {}

  /** Under test it is possible only where the test plays the site of its download. */
  possible(): boolean {
    const enabled = this.options.outside.addresses.modelHub !== nowhere;
    return enabled && this.#failures < maxFailures && this.#libraryFile() !== undefined;
  }

  async embed(texts: readonly string[]): Promise<Float32Array[]> {
    if (!this.#running()) await this.install();
    const vectors: Float32Array[] = [];
    for (const text of texts) vectors.push(await (this.#running() ?? this.#start()).embed(text));
    return vectors;
  }

  /** Callers share the install that is running. */
  install(): Promise<void> {
    this.#install ??= this.#installFiles().finally(() => (this.#install = undefined));
    return this.#install;
  }

  workers(): number {
    return this.#threads.size;
  }

  /** For good. Requests fail at once; the promise waits until the thread could be ended safely. */
  async stop(): Promise<void> {
    this.#stopped.abort(new Error(stoppedText));
    for (const thread of this.#threads) thread.end(new Error(stoppedText));
    await Promise.all([...this.#threads].map(({ exited }) => exited));
  }

  async #installFiles(): Promise<void> {
    const options = { ...this.options, signal: this.#stopped.signal };
    try {
      for (const model of [embeddingTokenizer, embeddingModel]) await installModelFile(model, options);
    } catch (error) {
      this.#failures++;
      throw error;
    }
  }

  #running(): ModelThread | undefined {
    return [...this.#threads].find(({ ended }) => !ended);
  }

  #start(): ModelThread {
    this.#stopped.signal.throwIfAborted();
    const library = this.#libraryFile();
    if (!library) throw new Error('The local embedding runtime is not installed.');
    const {
      dataDir,
      idleMs = 2 * minuteMs,
      workerFile = new URL('embedding-worker.js', import.meta.url),
    } = this.options;
    const modelFile = modelFilePath(dataDir, embeddingModel);
    const tokenizerFile = modelFilePath(dataDir, embeddingTokenizer);
    const start = { library, threads: 2, modelFile, tokenizerFile };
    const thread = new ModelThread({ workerFile, start, idleMs, onFailure: () => this.#failures++ });
    this.#threads.add(thread);
    void thread.exited.then(() => this.#threads.delete(thread));
    return thread;
  }

  #libraryFile(): string | undefined {
    this.#library ??= { file: findOnnxRuntime() };
    return this.#library.file;
  }
}

/** Finds the library without loading it. Native code cannot be loaded from a packed archive, but from its unpacked copy. */
function findOnnxRuntime(): string | undefined {
  const file = attempt(() => createRequire(import.meta.url).resolve('onnxruntime-node'));
  return file?.replace(/\.asar(?=[\\/])/, '.asar.unpacked');
}

interface ModelFile {
  id: string;
  label: string;
  file: string;
  /** In the repository. */
  path: string;
  bytes: number;
}

function modelFilePath(dataDir: string, model: ModelFile): string {
  return join(speechModelDir(dataDir, model), model.file);
}

/** Does nothing for a file that is installed. */
async function installModelFile(model: ModelFile, options: InstallOptions): Promise<void> {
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
