export interface OpenFileProblem {
  label: string;
  problem: string;
  at: number;
}

const entries = new Map<string, OpenFileProblem>();
const listeners = new Set<() => void>();

/** The open files of this process whose last good state is in force because the file cannot be used. */
export const openFileProblems = {
  list(): OpenFileProblem[] {
    return [...entries.values()];
  },

  listen(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },

  set(file: string, entry: OpenFileProblem | undefined): void {
    if (entry) entries.set(file, entry);
    else entries.delete(file);
    for (const listener of listeners) {
      try {
        listener();
      } catch {
        // Whoever only shows the list must not fail the read that changed it.
      }
    }
  },
};
