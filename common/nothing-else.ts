/** What is left of an object whose reader has taken all that it knows. With `rest satisfies NothingElse`, a field that is added later doesn't compile until the reader says what becomes of it. */
export type NothingElse = Record<string, never>;
