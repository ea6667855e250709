/** How an agent names an element. Only the first of `ref`, `role`, `label`, `placeholder`, `text` and `css` counts. */
export interface ElementTarget {
  /** From the last snapshot, such as "e12". */
  ref?: string;
  role?: string;
  /** The accessible name, beside `role`. */
  name?: string;
  label?: string;
  placeholder?: string;
  text?: string;
  css?: string;
  exact?: boolean;
  /** From 0. */
  nth?: number;
}

/** By a ref of what was read, by its place among others or in the page's own code, or by the words on it. */
export type NamedBy = 'ref' | 'place' | 'words';
