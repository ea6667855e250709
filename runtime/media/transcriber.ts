/** What the runtime needs of speech to text so far. It is not built yet. */
export interface Transcriber {
  state(): 'ready' | 'off' | 'unavailable';
}
