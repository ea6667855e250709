/** Also from other PCs, where an earlier version may run: what it gains later is optional. */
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
  /** "same": unchanged since the stamp that the caller gave. */
  state: 'text' | 'same' | 'missing' | 'folder' | 'binary' | 'large';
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
