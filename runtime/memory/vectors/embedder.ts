export type EmbedPurpose = 'query' | 'document';

/** A model that turns texts into vectors. */
export interface Embedder {
  /** Names model and settings. A vector counts only for the id that made it. */
  readonly id: string;
  /** The most texts of one call. */
  readonly batch: number;
  /** Texts leave this PC. */
  readonly remote: boolean;
  /** One vector of length 1 for each text, in order. */
  embed(texts: readonly string[], purpose: EmbedPurpose): Promise<Float32Array[]>;
}

/** The task goes on after the time is up; only the wait for it ends. */
export function withTimeout<T>(task: Promise<T>, ms: number): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('The embedding model did not answer in time.')), ms).unref();
    task.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
