import { createRequire } from 'node:module';
import { attempt } from '../../../../common/attempt.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { InstallOptions } from '../../../media/speech/install/install-options.ts';
import { nowhere } from '../../../outside/addresses.ts';
import type { Embedder } from '../embedder.ts';
import { embeddingModel, embeddingTokenizer, installModelFile, modelFilePath } from './model-files.ts';
import { ModelThread } from './model-thread.ts';

const maxFailures = 3;
const stoppedText = 'The embedding model was stopped.';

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
