// The thread that runs the local embedding model. It is bundled by itself, and is sent one request at a time.

import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../../../common/errors.ts';
import { normalizeVector } from '../vector-math.ts';
import { UnigramTokenizer } from './unigram-tokenizer.ts';
import type { WorkerAnswer, WorkerRequest, WorkerStart } from './worker-messages.ts';

/** The part of the library that is used. It is an optional package, so its own types may not be there. */
interface OnnxRuntime {
  Tensor: new (type: 'int64', values: BigInt64Array, dims: number[]) => object;
  InferenceSession: {
    create(
      file: string,
      options: object,
    ): Promise<{
      inputNames: string[];
      outputNames: string[];
      run(feeds: object): Promise<Record<string, { data: Float32Array; dispose(): void }>>;
    }>;
  };
}

async function load({ library, threads, modelFile, tokenizerFile }: WorkerStart) {
  const tokenizer = new UnigramTokenizer(JSON.parse(await readFile(tokenizerFile, 'utf8')));
  const { InferenceSession, Tensor }: OnnxRuntime = createRequire(library)(library);
  const session = await InferenceSession.create(modelFile, {
    executionProviders: ['cpu'],
    intraOpNumThreads: threads,
    graphOptimizationLevel: 'all',
    enableCpuMemArena: false,
    enableMemPattern: false,
  });

  return async function embed(text: string): Promise<Float32Array<ArrayBuffer>> {
    const ids = tokenizer.encode(text);
    const tensor = (values: number[]) => new Tensor('int64', BigInt64Array.from(values, BigInt), [1, ids.length]);
    const outputs = await session.run({
      input_ids: tensor(ids),
      attention_mask: tensor(ids.map(() => 1)),
      ...(session.inputNames.includes('token_type_ids') && { token_type_ids: tensor(ids.map(() => 0)) }),
    });
    const output = outputs[session.outputNames[0] ?? ''];
    if (!output) throw new Error('The embedding model failed.');
    const sum = new Float32Array(output.data.length / ids.length);
    for (const [at, value] of output.data.entries()) sum[at % sum.length] = (sum[at % sum.length] ?? 0) + value;
    output.dispose();
    return normalizeVector(sum);
  };
}

function answer(message: WorkerAnswer, moved?: ArrayBuffer[]): void {
  parentPort?.postMessage(message, moved);
}

load(workerData)
  .then((embed) => {
    parentPort?.on('message', ({ seq, text }: WorkerRequest) =>
      embed(text).then(
        (vector) => answer({ seq, vector }, [vector.buffer]),
        (error) => answer({ seq, error: errorText(error) }),
      ),
    );
    answer({ loaded: true });
  })
  .catch((error) => answer({ failed: errorText(error) }));
