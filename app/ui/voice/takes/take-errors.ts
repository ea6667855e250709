import type { KeptTake } from './take.ts';

export class DictationCancelled extends Error {
  override readonly name = 'DictationCancelled';

  constructor() {
    super('Dictation was cancelled.');
  }
}

/** Not a word came of the take. Its recordings are kept. */
export class TakeNotTranscribed extends Error {
  override readonly name = 'TakeNotTranscribed';

  constructor(
    message: string,
    readonly take: KeptTake,
  ) {
    super(message);
  }
}
