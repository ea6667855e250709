/** What the runtime needs of speech to text so far. It is not built yet. */
export interface Transcriber {
  state(): 'ready' | 'off' | 'unavailable';
  /** Whether this local speech model is downloaded. */
  hasLocal(modelId: string): boolean;
  /** Starts the download of a local speech model. */
  pullLocal(modelId: string): Promise<unknown>;
}
