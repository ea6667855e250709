/** The vault entry that holds the sign-in's token. */
export const githubSecretId = 'nzz_qccyma-fnyipl';

/** What the runtime needs of the company's GitHub sign-in so far. It is not built yet. */
export interface GitHubSignIn {
  /** Nothing while signed out. */
  token(): Promise<string | undefined>;
  observe(listener: (view: { state: 'signed-in' | 'waiting' | 'signed-out' }) => void): () => void;
  /** Ends a sign-in that waits for the person. */
  cancel(): void;
}
