/** What stands in secret fields of the pages, kept out of all that an agent reads of them. */
export interface HiddenValues {
  /** Null: more than can be told apart, so from now on every text is hidden whole. */
  learn(values: readonly string[] | null): void;
  redact(text: string): string;
}
