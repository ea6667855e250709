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
