/** The sites that a browser may go to right now although the gate has not opened them, since its agent was let through. */
export interface SitePasses {
  /** Takes back what it gave when the returned function is called. */
  pass(url: string): () => void;
  sites(): string[];
}
