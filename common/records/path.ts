/** "same": unchanged since the stamp that the caller gave. */
export const pathStates = ['text', 'same', 'missing', 'folder', 'binary', 'large'] as const;

/** Also from other PCs, where an earlier version may run: `pathAnswers` reads each field. */
export interface PathEntry {
  name: string;
  path: string;
  folder: boolean;
}

export interface PathWritten {
  path: string;
  size: number;
  /** Changes with the file. Empty where there is no file. */
  stamp: string;
}

export interface PathRead extends PathWritten {
  state: (typeof pathStates)[number];
  text?: string;
  /** For a missing path: what may have been meant. */
  near?: PathEntry[];
}

export interface PathList {
  path: string;
  parent?: string;
  entries: PathEntry[];
  /** Of all the folder's entries, also those that were not sent. */
  total: number;
  missing?: true;
  near?: PathEntry[];
}
