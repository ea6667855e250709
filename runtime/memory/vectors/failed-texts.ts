import type { MeaningDoc } from './meaning-doc.ts';

const maxTries = 3;

interface Failure {
  version: number;
  model: string;
  tries: number;
  /** How many answers the model had given by then. */
  answers: number;
}

/** The texts that were in a failed batch. One of them may be a text that the model always refuses. */
export class FailedTexts {
  readonly #failures = new Map<string, Failure>();
  #answers = 0;

  /** The model answered a call, for these keys if any. */
  answered(docs: readonly MeaningDoc[] = []): void {
    this.#answers++;
    for (const { key } of docs) this.#failures.delete(key);
  }

  /** A try counts against a text only when it went alone, and the model has answered something else since the last. */
  failed(docs: readonly MeaningDoc[], model: string): void {
    for (const doc of docs) {
      const last = this.#of(doc, model);
      const counts = last !== undefined && last.answers < this.#answers;
      const tries = (last?.tries ?? 0) + Number(counts);
      this.#failures.set(doc.key, { version: doc.version, model, tries, answers: this.#answers });
    }
  }

  goesAlone(doc: MeaningDoc, model: string): boolean {
    return this.#of(doc, model) !== undefined;
  }

  /** Until its text or the model changes. */
  isGivenUp(doc: MeaningDoc, model: string): boolean {
    return (this.#of(doc, model)?.tries ?? 0) >= maxTries;
  }

  #of({ key, version }: MeaningDoc, model: string): Failure | undefined {
    const failure = this.#failures.get(key);
    return failure?.version === version && failure.model === model ? failure : undefined;
  }
}
